// Adds, finds, replaces and removes keys in all curves of a curve node.

#include <algorithm>
#include <climits>
#include <cmath>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/transform.h"

namespace zemsdk_vq_infra {

namespace {

// `KFCurve::KeyFind` returns an index with a fraction, such as 2.5 halfway between the keys 2 and 3. The
// search for the next or previous key adds or subtracts this offset, so that it skips a key at exactly the
// given time.
constexpr double kBesideKey = 0.000001;

// Returns the index of the key at `time`, or -1 if there is none. If `tolerance` isn't 0, also accepts a key
// near `time`: the distance must be less than this fraction of the time between the two keys around `time`.
int FindKey(const KFCurve& curve, KTime time, int* hint, double tolerance)
{
    const KFCurvePlace place = curve.KeyFindPlace(time, hint);
    if (tolerance == 0.0 || place.IsOnKey()) return place.IsOnKey() ? place.mKey : -1;
    const double index = place.GetIndex(), nearest = std::round(index);
    const bool isKey = nearest >= 0.0 && nearest < curve.KeyGetCount();
    return isKey && std::abs(nearest - index) < tolerance ? int(nearest) : -1;
}

KTime GetFirstTime(const KFCurve& curve)
{
    return curve.KeyGetTime(0);
}

KTime GetLastTime(const KFCurve& curve)
{
    return curve.KeyGetTime(curve.KeyGetCount() - 1);
}

}  // namespace

// Adding keys.

const double* KFCurveNode::KeyAdd(KTime time, const double* input)
{
    VisitCurves(*this, nullptr, false, [&input, time](KFCurve& curve) {
        KFCurveKey key;
        key.Set(time, float(*input++), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_AUTO);
        curve.KeyAdd(time, key);
    });
    return input;
}

const double* KFCurveNode::KeyAppend(KTime time, const double* input, bool continuousRotation)
{
    double angles[3];
    const bool isRotation = continuousRotation && !mCurve && GetCount() == 3 && GetValueCount() == 3;
    if (isRotation) GetContinuousRotation(angles, input, time);
    const double* values = isRotation ? angles : input;
    VisitCurves(*this, nullptr, false,
                [&values, time](KFCurve& curve) { curve.KeyAppendFast(time, float(*values++)); });
    return isRotation ? input + 3 : values;
}

// Counting keys.

int KFCurveNode::KeyGetCount(bool includeLayers) const
{
    int count = 0;
    for (const KFCurveNode* layer = this; layer; layer = includeLayers ? layer->mNextLayer : nullptr)
        VisitCurves(*layer, nullptr, false, [&count](const KFCurve& curve) { count += curve.KeyGetCount(); });
    return count;
}

void KFCurveNode::KeyGetCount(int& curveCount, int& totalCount, int& minCount, int& maxCount) const
{
    curveCount = totalCount = 0;
    minCount = INT_MAX;
    maxCount = INT_MIN;
    VisitCurves(*this, nullptr, false, [&](const KFCurve& curve) {
        const int count = curve.KeyGetCount();
        ++curveCount;
        totalCount += count;
        minCount = std::min(minCount, count);
        maxCount = std::max(maxCount, count);
    });
}

int KFCurveNode::KeyGetCountOnChild(int childIndex) const
{
    int count = 0;
    for (const KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (const KFCurveNode* child = layer->Get(childIndex)) count += child->KeyGetCount();
    }
    return count;
}

// Finding and removing keys.

int KFCurveNode::IsKey(const KTime& time, int* hint, const bool* mask, double tolerance, double minValue,
                       double maxValue) const
{
    int tested = 0, found = 0;
    VisitCurves(*this, mask, false, [&](const KFCurve& curve) {
        const int key = FindKey(curve, time, hint, tolerance);
        ++tested;
        if (key >= 0 && curve.KeyGetValue(key) >= minValue && curve.KeyGetValue(key) <= maxValue) ++found;
    });
    return found == tested ? eAllKeys : found > 0 ? eSomeKeys : eNoKey;
}

bool KFCurveNode::DeleteKey(const KTime& time, const bool* mask, double tolerance)
{
    bool removed = false;
    VisitCurves(*this, mask, false, [&](KFCurve& curve) {
        if (curve.KeyRemove(FindKey(curve, time, nullptr, tolerance))) removed = true;
    });
    if (removed) (GetParent() ? GetParent() : this)->ObjectLayerGet()->CandidateClear(0, true);
    return removed;
}

void KFCurveNode::Delete(KTime start, KTime stop)
{
    VisitCurves(*this, nullptr, false, [start, stop](KFCurve& curve) { curve.Delete(start, stop); });
}

void KFCurveNode::GetCurveWithFirstKey(KFCurve*& curve, const bool* mask, bool includeLayers) const
{
    VisitCurves(*this, mask, includeLayers, [&curve](KFCurve& other) {
        if (other.KeyGetCount() == 0) return;
        if (!curve || curve->KeyGetCount() == 0 || GetFirstTime(other) < GetFirstTime(*curve)) curve = &other;
    });
}

void KFCurveNode::GetCurveWithLastKey(KFCurve*& curve, const bool* mask, bool includeLayers) const
{
    VisitCurves(*this, mask, includeLayers, [&curve](KFCurve& other) {
        if (other.KeyGetCount() == 0) return;
        if (!curve || curve->KeyGetCount() == 0 || GetLastTime(other) > GetLastTime(*curve)) curve = &other;
    });
}

KTime KFCurveNode::GetFirstKeyTime(const bool* mask, bool includeLayers) const
{
    KFCurve* curve = nullptr;
    GetCurveWithFirstKey(curve, mask, includeLayers);
    return curve ? GetFirstTime(*curve) : KFCURVE_MINUS_INFINITE_TIME;
}

KTime KFCurveNode::GetLastKeyTime(const bool* mask, bool includeLayers) const
{
    KFCurve* curve = nullptr;
    GetCurveWithLastKey(curve, mask, includeLayers);
    return curve ? GetLastTime(*curve) : KFCURVE_INFINITE_TIME;
}

KTime KFCurveNode::GetNextKeyTime(KTime time, const bool* mask, bool includeLayers) const
{
    KTime next = time;
    VisitCurves(*this, mask, includeLayers, [time, &next](const KFCurve& curve) {
        const int key = int(std::ceil(curve.KeyFind(time) + kBesideKey));
        if (key < 0 || key >= curve.KeyGetCount()) return;
        const KTime keyTime = curve.KeyGetTime(key);
        if (keyTime > time && (next == time || keyTime < next)) next = keyTime;
    });
    return next;
}

KTime KFCurveNode::GetPrevKeyTime(KTime time, const bool* mask) const
{
    KTime previous = time;
    VisitCurves(*this, mask, false, [time, &previous](const KFCurve& curve) {
        const int key = int(std::floor(curve.KeyFind(time) - kBesideKey));
        if (key < 0) return;
        const KTime keyTime = curve.KeyGetTime(key);
        if (keyTime < time && (previous == time || keyTime > previous)) previous = keyTime;
    });
    return previous;
}

bool KFCurveNode::GetAnimationInterval(KTime& start, KTime& stop) const
{
    KFCurve *first = nullptr, *last = nullptr;
    GetCurveWithFirstKey(first, nullptr, true);
    GetCurveWithLastKey(last, nullptr, true);
    if (!first || !last) return false;
    start = std::min(start, GetFirstTime(*first));
    stop = std::max(stop, GetLastTime(*last));
    return true;
}

void KFCurveNode::GetTimeSpan(KTime& start, KTime& stop) const
{
    start = KFCURVE_INFINITE_TIME;
    stop = KFCURVE_MINUS_INFINITE_TIME;
    GetAnimationInterval(start, stop);
}

bool KFCurveNode::LookLikeSampledData(KTime thresholdPeriod) const
{
    bool isSampled = false;
    VisitCurves(*this, nullptr, false, [&isSampled, thresholdPeriod](const KFCurve& curve) {
        if (isSampled) return;
        KTime average, minimum, maximum;
        curve.KeyGetPeriods(average, minimum, maximum);
        isSampled = average == minimum && average <= thresholdPeriod && curve.NormalsSeemsToComeFromAPlot();
    });
    return isSampled;
}

// Rotations without jumps.

void KFCurveNode::GetContinuousRotation(double* output, const double* input, KTime time)
{
    if (mCurve || GetCount() != 3) {
        std::copy(input, input + 3, output);
        return;
    }
    KFCurveNodeValues previous(std::max(GetValueCount(), 3));
    Evaluate(previous.Get(), GetPrevKeyTime(time));
    KgeRVector angles;
    KQDRotationOrder(mRotationOrder).V2VRef(angles, KgeRVector(input), KgeRVector(previous.Get()));
    std::copy_n(static_cast<const double*>(angles), 3, output);
}

// Returns the middle axis of a rotation order, such as Y for XYZ. Two different sets of Euler angles describe
// each rotation: if one has the angle a for this axis, the other has 180 - a.
static int GetMiddleAxis(int order)
{
    return KmEulerAxis[order >= 0 && order < eKgeSphericXYZ ? order : int(eKgeXYZ)][1];
}

bool KFCurveNode::GetContinuousOffset(double* offset, const double* angles, const double* reference) const
{
    // Slightly more than half a turn, so that rounding errors don't change angles that are exactly half a
    // turn away from the reference.
    constexpr double kHalfTurn = 0.5000000000000002;
    KgeRVector nearest;
    const bool isOther =
        KQDRotationOrder(mRotationOrder).V2VRef(nearest, KgeRVector(angles), KgeRVector(reference));
    const int middle = GetMiddleAxis(mRotationOrder);
    for (int i = 0; i < 3; ++i) {
        const double angle = !isOther ? angles[i] : i == middle ? 180 - angles[i] : angles[i] + 180;
        double turns;
        const double rest = std::modf((reference[i] - angle) / 360, &turns);
        if (std::abs(rest) > kHalfTurn) turns += rest > 0 ? 1 : -1;
        offset[i] = 360 * turns + (isOther ? 180 : 0);
    }
    return isOther;
}

// Replacing the keys in a time span.

void KFCurveNode::Replace(KFCurveNode* source, KTime start, KTime stop, bool useExactGivenSpan,
                          bool keyStartEndOnNoKey, KTime timeOffset)
{
    if (mCurve && source->mCurve)
        mCurve->Replace(source->mCurve, start, stop, useExactGivenSpan, keyStartEndOnNoKey, timeOffset);
    if (GetCount() != source->GetCount()) return;

    // If the start or the stop is infinite, use the time of the first or the last key of the source.
    const KTime sourceStart = start <= KFCURVE_MINUS_INFINITE_TIME ? source->GetFirstKeyTime() : start;
    const KTime sourceStop = stop >= KFCURVE_INFINITE_TIME ? source->GetLastKeyTime() : stop;
    const KTime ownStart = KFCurveMoveTime(sourceStart, timeOffset);
    const KTime ownStop = KFCurveMoveTime(sourceStop, timeOffset);
    const int own = mCurve ? 1 : 0, sourceOwn = source->mCurve ? 1 : 0;

    switch (GetEvaluatedLayerType()) {
        case KFCURVENODE_LAYER_QUATERNION: {
            const auto getLength = [this, own](KTime time) {
                double values[1 + 4];
                Evaluate(values, time);
                const double* q = values + own;
                const double length = std::sqrt(KgeDot(q, q) + q[3] * q[3]);
                // New curves have the value 0, which results in a quaternion of length 0. Scaling the copied
                // quaternions to this length would erase them.
                return length > 0 ? length : 1.0;
            };
            ReplaceForQuaternion(source, start, stop, getLength(ownStart), getLength(ownStop),
                                 useExactGivenSpan, keyStartEndOnNoKey, timeOffset);
            break;
        }
        case KFCURVENODE_LAYER_EULER: {
            if (source->GetValueCount() != sourceOwn + 3) return;
            double ownBefore[1 + 3], ownBehind[1 + 3], before[1 + 3], behind[1 + 3];
            Evaluate(ownBefore, ownStart);
            Evaluate(ownBehind, ownStop);
            source->Evaluate(before, sourceStart);
            source->Evaluate(behind, sourceStop);
            double* const last = behind + sourceOwn;
            const int middle = GetMiddleAxis(mRotationOrder);
            const auto getOffset = [this](double* offset, const double* angles, const double* reference) {
                const bool isMirrored = GetContinuousOffset(offset, angles, reference);
                // In the order `eKgeSphericXYZ`, the last two angles define a swing. Adding a full turn to
                // one of them would change the rotation, so use no offset.
                if (mRotationOrder == eKgeSphericXYZ) offset[1] = offset[2] = 0;
                return isMirrored;
            };

            // If there are keys before the span, adjust the copied angles, so that they don't jump at the
            // start of the span.
            double spanOffset[3] = {}, behindOffset[3];
            bool isSpanMirrored = false;
            const bool isOpen = start <= KFCURVE_MINUS_INFINITE_TIME;
            if (!isOpen && GetFirstKeyTime() > KFCURVE_MINUS_INFINITE_TIME && GetFirstKeyTime() < ownStart) {
                isSpanMirrored = getOffset(spanOffset, before + sourceOwn, ownBefore + own);
                for (int i = 0; i < 3; ++i)
                    last[i] = spanOffset[i] + (isSpanMirrored && i == middle ? -last[i] : last[i]);
            }
            // Adjust the angles after the span, so that they don't jump at the end of the span.
            const bool isBehindMirrored = getOffset(behindOffset, ownBehind + own, last);
            for (int i = 0; i < 3; ++i) {
                KFCurve *curve = Get(i)->mCurve, *sourceCurve = source->Get(i)->mCurve;
                if (!curve || !sourceCurve) continue;
                curve->ReplaceForEulerXYZ(sourceCurve, start, stop, float(spanOffset[i]),
                                          float(behindOffset[i]), isSpanMirrored && i == middle,
                                          isBehindMirrored && i == middle, useExactGivenSpan,
                                          keyStartEndOnNoKey, timeOffset);
            }
            break;
        }
        default:
            for (int i = 0, count = GetCount(); i < count; ++i)
                Get(i)->Replace(source->Get(i), start, stop, useExactGivenSpan, keyStartEndOnNoKey,
                                timeOffset);
            break;
    }
}

void KFCurveNode::ReplaceForQuaternion(KFCurveNode* source, KTime start, KTime stop, double startScale,
                                       double stopScale, bool useExactGivenSpan, bool keyStartEndOnNoKey,
                                       KTime timeOffset)
{
    for (int i = 0, count = std::min({GetCount(), source->GetCount(), 4}); i < count; ++i) {
        KFCurve *curve = Get(i)->mCurve, *sourceCurve = source->Get(i)->mCurve;
        if (!curve || !sourceCurve) continue;
        curve->ReplaceForQuaternion(sourceCurve, start, stop, float(startScale), float(stopScale),
                                    useExactGivenSpan, keyStartEndOnNoKey, timeOffset);
    }
}

// Extrapolation.

// Returns the curve of a node, to change its extrapolation. Returns null if the node has no curve, or if the
// node is locked and `respectUserLock` is true.
static KFCurve* GetOpenCurve(const KFCurveNode& node, bool respectUserLock)
{
    return respectUserLock && node.IsUserLocked() ? nullptr : node.FCurveGet();
}

bool KFCurveNode::SetPreExtrapolation(uint32_t mode, bool respectUserLock)
{
    KFCurve* curve = GetOpenCurve(*this, respectUserLock);
    if (curve) curve->SetPreExtrapolation(mode);
    return curve != nullptr;
}

bool KFCurveNode::SetPreExtrapolationCount(uint32_t count, bool respectUserLock)
{
    KFCurve* curve = GetOpenCurve(*this, respectUserLock);
    if (curve) curve->SetPreExtrapolationCount(count);
    return curve != nullptr;
}

bool KFCurveNode::SetPostExtrapolation(uint32_t mode, bool respectUserLock)
{
    KFCurve* curve = GetOpenCurve(*this, respectUserLock);
    if (curve) curve->SetPostExtrapolation(mode);
    return curve != nullptr;
}

bool KFCurveNode::SetPostExtrapolationCount(uint32_t count, bool respectUserLock)
{
    KFCurve* curve = GetOpenCurve(*this, respectUserLock);
    if (curve) curve->SetPostExtrapolationCount(count);
    return curve != nullptr;
}

// Breaking tangents, and checking the interpolation.

void KFCurveBreakTangent(KFCurve& curve, int index, const KFCurve& reference, KTime step, double tolerance)
{
    const double seconds = step.GetSecondDouble();
    const KTime time = curve.KeyGetTime(index);
    const double value = curve.KeyGetValue(index);
    double left = 0, right = 0;
    bool differs = false;
    if (index > 0) {
        left = (value - reference.Evaluate(KFCurveMoveTime(time, KTime(0) - step))) / seconds;
        differs = std::abs(left - curve.KeyGetLeftDerivative(index)) > tolerance;
    }
    if (index < curve.KeyGetCount() - 1) {
        right = (reference.Evaluate(KFCurveMoveTime(time, step)) - value) / seconds;
        differs = differs || std::abs(right - curve.KeyGetRightDerivative(index)) > tolerance;
    }
    if (!differs) return;
    curve.KeySetTangeantMode(index, KFCURVE_TAN_USER_BREAK);
    curve.KeySetLeftDerivative(index, float(left));
    curve.KeySetRightDerivative(index, float(right));
}

void KFCURVE_BreakTangents(KFCurveNode* node, KFCurveNode* reference, KTime step, double tolerance)
{
    if (!node || !reference || step <= KTime(0) || node->GetCount() != reference->GetCount()) return;
    if (KFCurve* curve = node->FCurveGet()) {
        for (int i = 0; reference->FCurveGet() && i < curve->KeyGetCount(); ++i)
            KFCurveBreakTangent(*curve, i, *reference->FCurveGet(), step, tolerance);
        return;
    }
    for (int i = 0, count = node->GetCount(); i < count; ++i)
        KFCURVE_BreakTangents(node->Get(i), reference->Get(i), step, tolerance);
}

bool KFCURVE_IsAllSameInterpolation(KFCurveNode* node, uint32_t interpolationMask, bool withLayers)
{
    bool hasKeys = false, hasOther = false;
    VisitCurves(*node, nullptr, withLayers, [&](const KFCurve& curve) {
        const int count = curve.KeyGetCount();
        hasKeys = hasKeys || count > 0;
        for (int i = 0; i < count && !hasOther; ++i)
            hasOther = (curve.KeyGetInterpolation(i) & interpolationMask) == 0;
    });
    return hasKeys && !hasOther;
}

}  // namespace zemsdk_vq_infra
