#include "zemfilesdk/animation/matrix_converter.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "zemfilesdk/animation/constant_key_reducer.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/frame_times_p.h"
#include "zemfilesdk/animation/resample.h"
#include "zemfilesdk/animation/transform.h"
#include "zemfilesdk/animation/unroll.h"

namespace zemsdk_vq_infra {

namespace {

using Converter = KFCurveFilterMatrixConverter;

const char* const kErrorTexts[] = {
    "No key",
    "Left unchanged",
    "Invalid Apply method.  Use KFCurveFilterMatrixConverter::Apply(KFCurveNode&, bool)",
    "Missing at least a transform KFCurve.  pCurveNode must possess T(x, y, z), R(x, y, z), S(x, y, z) "
    "KFCurves",
};

// The index of the first translation, rotation and scaling curve, and the number of all curves.
enum EChannel { eTranslation = 0, eRotation = 3, eScaling = 6, eChannelCount = 9 };

constexpr KTime kDefaultPeriod(KTime::kSecondTicks / 30);
// A sample counts as being at the end of the time span if it is closer to the end than this fraction of the
// sampling period.
constexpr double kEndTolerance = 0.025;

// Multiplies matrices in the order in which they are applied to a point.
KgeAMatrix Chain(const KgeAMatrix& first, const KgeAMatrix& second)
{
    KgeAMatrix product;
    KgeAffineMult(product, second, first);
    return product;
}

template <typename... Rest>
KgeAMatrix Chain(const KgeAMatrix& first, const KgeAMatrix& second, const Rest&... rest)
{
    return Chain(Chain(first, second), rest...);
}

// Returns the inverse. Axes that are scaled to 0 are also 0 in the inverse.
KgeAMatrix Invert(const KgeAMatrix& matrix)
{
    KgeAMatrix inverse;
    if (!KgeAffineInverse(inverse, matrix)) KgeOrthoAffineInverse(inverse, matrix);
    return inverse;
}

bool AreNear(const KgeAMatrix& a, const KgeAMatrix& b)
{
    constexpr double kTolerance = 1e-6;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 3; ++column) {
            if (!(std::abs(a.m[row][column] - b.m[row][column]) <= kTolerance)) return false;
        }
    }
    return true;
}

bool IsKnown(Converter::EMatrixID id)
{
    return id >= 0 && id < Converter::eMatrixCount;
}

void SetMatrix(Converter::Cell& cell, Converter::EMatrixID id, const KgeAMatrix& matrix)
{
    if (!IsKnown(id)) return;
    cell.mMatrices[id] = matrix;
    cell.mIsIdentity[id] = AreNear(matrix, KgeAMatrix());
    cell.mIsAllIdentity = cell.mIsAllIdentity && cell.mIsIdentity[id];
}

KgeAMatrix MakeRotation(const double* angles, int order)
{
    KgeAMatrix rotation;
    KgeAnglesToMatrix(rotation, angles, order);
    return rotation;
}

// Returns the angles of the rotation in `matrix`, which can also contain scaling.
KgeRVector GetAngles(const KgeAMatrix& matrix, int order)
{
    KgeRMatrix rotation;
    KgeMatrixRemoveScale(rotation, matrix, KgeSVector(matrix));
    KgeRVector angles(rotation, eKgeXYZ);
    if (order != eKgeXYZ) KQDRotationOrder(order).M2V(angles, KgeRMatrix(angles));
    return angles;
}

// Returns how many of the times `start`, `start + period` and so on are before `limit`.
uint64_t CountSamples(KTime start, KTime limit, KTime period)
{
    if (start >= limit) return 0;
    return (KFCurveGetTicks(start, limit) - 1) / uint64_t(period.Get()) + 1;
}

}  // namespace

/// Products of the fixed matrices of a cell, which are calculated once for all samples.
struct KFCurveFilterMatrixConverter::Products {
    explicit Products(const Cell& cell)
    {
        const auto isActive = [&](EMatrixID id) { return !cell.mIsIdentity[id]; };
        const auto get = [&](EMatrixID id) { return isActive(id) ? cell.mMatrices[id] : KgeAMatrix(); };

        mBeforeScaling = Chain(get(eBeforeAll), Invert(get(eScalingPivot)), get(eBeforeScaling));
        mBeforeRotation =
            Chain(get(eAfterScaling), get(eScalingPivot), Invert(get(eRotationPivot)), get(eBeforeRotation));
        mAfterRotation = Chain(get(eAfterRotation), get(eRotationPivot));
        mBeforeTranslation = get(eBeforeTranslation);
        mAfterTranslation = Chain(get(eAfterTranslation), get(eAfterAll));

        mHasOffset = isActive(eScalingOffset);
        mOffsetBeforeRotation = Chain(
            get(eScalingOffset), get(isActive(eBeforeRotation) ? eBeforeRotation : eOffsetBeforeRotation));
        mOffsetAfterRotation = get(isActive(eAfterRotation) ? eAfterRotation : eOffsetAfterRotation);
        mMovesTranslation = mHasOffset || isActive(eRotationPivot) || isActive(eScalingPivot);

        mInverseBeforeScaling = Invert(Chain(get(eBeforeAll), get(eBeforeScaling)));
        mInverseBeforeRotation = Invert(Chain(get(eAfterScaling), get(eBeforeRotation)));
        mInverseAfterRotation = Invert(Chain(get(eAfterRotation), get(eBeforeTranslation)));
        mInverseAfterTranslation = Invert(mAfterTranslation);
        for (const EMatrixID id : {eAfterScaling, eBeforeRotation, eAfterRotation, eBeforeTranslation}) {
            const KgeSVector scale(get(id));
            for (int axis = 0; axis < 3; ++axis) mInnerScale[axis] *= scale[axis];
        }
    }

    KgeAMatrix Compose(const KgeAMatrix& translation, const KgeAMatrix& rotation,
                       const KgeAMatrix& scaling) const
    {
        KgeAMatrix total = Chain(mBeforeScaling, scaling, mBeforeRotation, rotation, mAfterRotation);
        if (mHasOffset) {
            const KgeAMatrix offset = Chain(mOffsetBeforeRotation, rotation, mOffsetAfterRotation);
            for (int axis = 0; axis < 3; ++axis) total.m[3][axis] += offset.m[3][axis];
        }
        return Chain(total, mBeforeTranslation, translation, mAfterTranslation);
    }

    KgeAMatrix mBeforeScaling, mBeforeRotation, mAfterRotation, mBeforeTranslation, mAfterTranslation;
    KgeAMatrix mOffsetBeforeRotation, mOffsetAfterRotation;
    bool mHasOffset;
    /// Whether rotation and scaling change the position, because there is a pivot or a scaling offset.
    bool mMovesTranslation;

    /// Inverse products of the fixed matrices. They leave out pivots and the scaling offset, which have no
    /// effect on rotation and scaling.
    KgeAMatrix mInverseBeforeScaling, mInverseBeforeRotation, mInverseAfterRotation, mInverseAfterTranslation;
    /// The scale factors of the fixed matrices between scaling and translation.
    KgeSVector mInnerScale;
};

/// The nine transform values at the time of a sample. Of all angles that describe the rotation, the sample
/// contains those nearest to the previous sample.
struct KFCurveFilterMatrixConverter::Sample {
    double mValues[eChannelCount] = {};
    /// The channel whose slope must be negated in the key, or -1 if there is none. Each rotation can be
    /// described by two triples of angles, whose middle angles change in opposite directions. If the key and
    /// `mValues` contain different triples, this is the channel of the middle angle.
    int mMirroredChannel = -1;

    float GetKeySlope(int channel, double slope) const
    {
        return float(channel == mMirroredChannel ? -slope : slope);
    }
};

void KFCurveFilterMatrixConverter::Cell::Reset()
{
    std::fill_n(mIsIdentity, eMatrixCount, true);
    mIsAllIdentity = true;
}

void KFCurveFilterMatrixConverter::Cell::InverseMatrices()
{
    if (mIsAllIdentity) return;
    for (int id = 0; id < eMatrixCount; ++id) {
        if (!mIsIdentity[id]) KgeOrthoAffineInverse(mMatrices[id], mMatrices[id]);
    }
}

KFCurveFilterMatrixConverter::KFCurveFilterMatrixConverter()
    : KFCurveFilter("FCurve Matrix Converter", kErrorTexts)
{
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve&)
{
    return Fail(eInvalidApplyMethod, "MatrixConverter, invalid apply method.");
}

bool KFCurveFilterMatrixConverter::Apply(KFCurve** curves, int count)
{
    if (count != eChannelCount || !curves || std::count(curves, curves + count, nullptr) > 0)
        return Fail(eMissingCurve, "Matrix Converter, You need 9 curves.");
    return DoConvert(curves);
}

bool KFCurveFilterMatrixConverter::Apply(KFCurveNode& node, bool)
{
    KFCurveNode* const rotation = node.FindRecursive("R");
    const bool converts = mForceApply || !AreBothSidesTheSame();
    if (converts) {
        KFCurve* curves[eChannelCount];
        if (!node.GetTransformCurves(curves + eTranslation, curves + eRotation, curves + eScaling))
            return Fail(eMissingCurve, "MatrixConverter, Missing curve.");
        if (!DoConvert(curves)) return false;
        if (rotation) rotation->SetRotationOrder(mDestRotateOrder);
    } else {
        Fail(eLeftUnchanged, "MatrixConverter, No key were changed by filter.");
    }

    if (mApplyUnroll && rotation) {
        KFCurveFilterUnroll().Apply(*rotation, true);
        KFCurveFilterResample resample;
        resample.SetIntelligentMode(true);
        resample.SetPeriodTime(GetEffectivePeriod());
        resample.SetKeysOnFrame(mResamplingOnFrameRateMultiple);
        resample.Apply(*rotation, true);
    }
    if (mApplyConstantKeyReducer) KFCurveFilterConstantKeyReducer().Apply(node, true);
    node.CandidateClear(0, true);
    return converts;
}

void KFCurveFilterMatrixConverter::Reset()
{
    mResamplingOnFrameRateMultiple = true;
    mApplyUnroll = true;
    mApplyConstantKeyReducer = true;
    mGenerateLastKeyExactlyAtEndTime = true;
    mResampleTranslation = true;
    mSource.Reset();
    mDest.Reset();
    KFCurveFilter::Reset();
}

void KFCurveFilterMatrixConverter::SetSourceMatrix(EMatrixID id, const KgeAMatrix& matrix)
{
    SetMatrix(mSource, id, matrix);
}

void KFCurveFilterMatrixConverter::GetSourceMatrix(EMatrixID id, KgeAMatrix& matrix) const
{
    if (IsKnown(id)) matrix = mSource.mMatrices[id];
}

void KFCurveFilterMatrixConverter::SetDestMatrix(EMatrixID id, const KgeAMatrix& matrix)
{
    SetMatrix(mDest, id, matrix);
}

void KFCurveFilterMatrixConverter::GetDestMatrix(EMatrixID id, KgeAMatrix& matrix) const
{
    if (IsKnown(id)) matrix = mDest.mMatrices[id];
}

void KFCurveFilterMatrixConverter::ComputeTotalMatrix(KgeAMatrix& total, const Cell& cell,
                                                      const KgeAMatrix& translation,
                                                      const KgeAMatrix& rotation, const KgeAMatrix& scaling)
{
    const Products products(cell);
    total = products.Compose(translation, rotation, scaling);
    if (products.mMovesTranslation) mResampleTranslation = true;
}

bool KFCurveFilterMatrixConverter::DoConvert(KFCurve** curves)
{
    const KTime period = GetEffectivePeriod();
    KTime start, stop;
    int keyCount = 0;
    if (FindTimeInterval(start, stop, curves + eTranslation, curves + eRotation, curves + eScaling)) {
        // If the last key is exactly at `stop`, leave out samples that would be too close to it.
        const auto tolerance = int64_t(double(period.Get()) * kEndTolerance);
        const KTime limit = KFCurveMoveTime(stop, mGenerateLastKeyExactlyAtEndTime ? -tolerance : tolerance);
        const uint64_t sampleCount = CountSamples(start, limit, period);
        if (sampleCount > uint64_t(KFCurveUtils::kMaxSampleCount)) return Fail(eLeftUnchanged);
        keyCount = int(sampleCount) + 1;
    }

    const Products source(mSource), dest(mDest);
    double values[eChannelCount];
    KgeRVector angles;
    const auto convertValues = [&] {
        KgeTVector translation(values + eTranslation);
        KgeSVector scaling(values + eScaling);
        const KgeAMatrix total =
            source.Compose(translation, MakeRotation(values + eRotation, mSrcRotateOrder), scaling);
        ExtractTransforms(scaling, angles, translation, total, dest);
        for (int axis = 0; axis < 3; ++axis) {
            values[eTranslation + axis] = float(translation[axis]);
            values[eRotation + axis] = float(angles[axis]);
            values[eScaling + axis] = float(scaling[axis]);
        }
    };

    KFCurve converted[eChannelCount];
    for (int c = 0; c < eChannelCount; ++c) values[c] = curves[c]->GetValue();
    convertValues();
    for (int c = 0; c < eChannelCount; ++c) {
        converted[c].CopyFrom(*curves[c], false);
        converted[c].SetValue(float(values[c]));
        converted[c].ResizeKeyBuffer(keyCount);
        converted[c].KeyModifyBegin();
    }

    const KQDRotationOrder order(mDestRotateOrder);
    int hints[eChannelCount] = {};
    Sample previous;
    angles.Init();
    KTime time = start;
    for (int key = 0; key < keyCount; ++key, time = KFCurveGetNextFrame(time, period)) {
        if (key == keyCount - 1 && mGenerateLastKeyExactlyAtEndTime) time = stop;
        uint32_t interpolations[eChannelCount], tangentModes[eChannelCount];
        FillInterpAndTangeant(time, curves, interpolations, tangentModes, hints);
        for (int c = 0; c < eChannelCount; ++c) values[c] = curves[c]->Evaluate(time, &hints[c]);
        convertValues();
        SetDestFCurve(converted, key, time, values, interpolations, tangentModes);

        Sample sample;
        KgeRVector nearest;
        if (order.V2VRef(nearest, values + eRotation, previous.mValues + eRotation))
            sample.mMirroredChannel = eRotation + order.GetAxes()[1];
        std::copy_n(values, eChannelCount, sample.mValues);
        for (int axis = 0; axis < 3; ++axis) sample.mValues[eRotation + axis] = nearest[axis];
        if (key > 0) SetDestFCurveTangeant(converted, key, tangentModes, sample, previous);
        previous = sample;
    }

    if (source.mMovesTranslation || dest.mMovesTranslation) mResampleTranslation = true;
    KFCurve* pointers[eChannelCount];
    for (int c = 0; c < eChannelCount; ++c) pointers[c] = &converted[c];
    KFCurveShareRepetition(curves, pointers, eChannelCount);
    for (int c = 0; c < eChannelCount; ++c) {
        converted[c].KeyModifyEnd();
        if (c >= eRotation || mResampleTranslation) curves[c]->CopyFrom(converted[c], true);
    }
    return true;
}

bool KFCurveFilterMatrixConverter::AreBothSidesTheSame() const
{
    // `Reset` marks matrices as the identity without changing them, so compare these marks too.
    return mSrcRotateOrder == mDestRotateOrder && MatricesEquivalence(mSource.mMatrices, mDest.mMatrices) &&
           std::equal(mSource.mIsIdentity, mSource.mIsIdentity + eMatrixCount, mDest.mIsIdentity);
}

KTime KFCurveFilterMatrixConverter::GetEffectivePeriod() const
{
    return mResamplingPeriod > KTime(0) ? mResamplingPeriod : kDefaultPeriod;
}

bool KFCurveFilterMatrixConverter::FindTimeInterval(KTime& start, KTime& stop, KFCurve** translation,
                                                    KFCurve** rotation, KFCurve** scaling) const
{
    const auto repeat = [](const KFCurve* curve) { return KFCurveRepeats(*curve); };
    // A curve that repeats its keys starts again after the last sample. So if there is such a curve, ignore
    // the keys of curves that aren't animated: they could extend the interval and delay each repetition.
    const bool repeats = std::any_of(translation, translation + 3, repeat) ||
                         std::any_of(rotation, rotation + 3, repeat) ||
                         std::any_of(scaling, scaling + 3, repeat);
    bool hasKeys = false;
    start = KFCURVE_INFINITE_TIME;
    stop = KFCURVE_MINUS_INFINITE_TIME;
    for (KFCurve** const triple : {translation, rotation, scaling}) {
        for (int axis = 0; axis < 3; ++axis) {
            const KFCurve& curve = *triple[axis];
            if (curve.KeyGetCount() == 0 || (repeats && !KFCurveIsAnimated(curve))) continue;
            hasKeys = true;
            start = std::min(start, curve.KeyGetTime(0));
            stop = std::max(stop, curve.KeyGetTime(curve.KeyGetCount() - 1));
        }
    }
    stop = std::min(stop, GetStopTime());
    start = std::max(std::min(start, stop), GetStartTime());
    if (mResamplingOnFrameRateMultiple && !repeats) start = KFCurveGetFrameAt(start, GetEffectivePeriod());
    return hasKeys;
}

void KFCurveFilterMatrixConverter::ExtractTransforms(KgeSVector& scaling, KgeRVector& rotation,
                                                     KgeTVector& translation, const KgeAMatrix& total,
                                                     const Products& cell) const
{
    const KgeAMatrix inner = Chain(cell.mInverseBeforeScaling, total, cell.mInverseAfterTranslation);
    const KgeSVector scale(inner);
    for (int axis = 0; axis < 3; ++axis)
        scaling[axis] = cell.mInnerScale[axis] != 0 ? scale[axis] / cell.mInnerScale[axis] : 0;

    if (scaling.x != 0 || scaling.y != 0 || scaling.z != 0) {
        // Remove the scaling before the multiplication: this also restores the direction of axes that are
        // scaled to 0, which isn't possible afterwards.
        KgeAMatrix unscaled;
        KgeMatrixRemoveScale(unscaled, inner, scale);
        rotation = GetAngles(Chain(cell.mInverseBeforeRotation, KgeAMatrix(cell.mInnerScale), unscaled,
                                   cell.mInverseAfterRotation),
                             mDestRotateOrder);
    }

    // The translation is the difference between the total position and the position that results from
    // rotation and scaling alone.
    const KgeAMatrix unmoved = cell.Compose(KgeAMatrix(), MakeRotation(rotation, mDestRotateOrder), scaling);
    translation.Init();
    for (int row = 0; row < 3; ++row) {
        const double missing = total.m[3][row] - unmoved.m[3][row];
        for (int axis = 0; axis < 3; ++axis)
            translation[axis] += missing * cell.mInverseAfterTranslation.m[row][axis];
    }
}

void KFCurveFilterMatrixConverter::FillInterpAndTangeant(KTime time, KFCurve** curves,
                                                         uint32_t* interpolations, uint32_t* tangentModes,
                                                         int* hints)
{
    for (int c = 0; c < eChannelCount; ++c) {
        interpolations[c] = KFCURVE_INTERP_CUBIC;
        tangentModes[c] = KFCURVE_TAN_AUTO;
        if (curves[c]->KeyGetCount() == 0) continue;

        const KFCurveKey key = curves[c]->KeyGet(std::max(curves[c]->KeyFindPlace(time, &hints[c]).mKey, 0));
        const uint32_t mode = key.GetTangeantMode();
        interpolations[c] = key.GetInterpolation();
        if (interpolations[c] == KFCURVE_INTERP_CONSTANT) {
            // Don't use `KFCURVE_TAN_AUTO` for a constant key: it is the same bit as `KFCURVE_CONST_NEXT`,
            // with which the curve has the value of the next key instead of the value of this key.
            tangentModes[c] = key.GetConstantMode();
        } else if (mode == KFCURVE_TAN_AUTO_BREAK || mode == KFCURVE_TAN_TCB || mode == KFCURVE_TAN_USER ||
                   mode == KFCURVE_TAN_USER_BREAK) {
            tangentModes[c] = mode;
        }
    }
}

void KFCurveFilterMatrixConverter::SetDestFCurve(KFCurve* curves, int index, KTime time, const double* values,
                                                 const uint32_t* interpolations, const uint32_t* tangentModes)
{
    for (int c = 0; c < eChannelCount; ++c)
        curves[c].KeySet(index, time, float(values[c]), interpolations[c], tangentModes[c]);
}

void KFCurveFilterMatrixConverter::SetDestFCurveTangeant(KFCurve* curves, int index,
                                                         const uint32_t* tangentModes, const Sample& sample,
                                                         const Sample& previous) const
{
    const double seconds = GetEffectivePeriod().GetSecondDouble();
    for (int c = 0; c < eChannelCount; ++c) {
        if (!(tangentModes[c] & KFCURVE_TAN_USER)) continue;
        const double slope = (sample.mValues[c] - previous.mValues[c]) / seconds;
        curves[c].KeySetRightDerivative(index - 1, previous.GetKeySlope(c, slope));
        curves[c].KeySetLeftDerivative(index, sample.GetKeySlope(c, slope));
    }
}

bool KFCurveFilterMatrixConverter::MatricesEquivalence(const KgeAMatrix* a, const KgeAMatrix* b)
{
    return std::equal(a, a + eMatrixCount, b, AreNear);
}

}  // namespace zemsdk_vq_infra
