// Candidates of curve nodes: values that are shown, but aren't keys yet. Sets them, evaluates them and turns
// them into keys.

#include <algorithm>

#include "zemfilesdk/animation/curve_node_candidate_state.h"
#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/transform.h"

namespace zemsdk_vq_infra {

const KFCurveNode::Candidate KFCurveNode::kNoCandidate;

// The total candidate, which contains the values of the node with all its layers combined.

void KFCurveNode::CandidateStoreTotal(KTime time, const double* values, int count, bool isSet)
{
    Candidate& candidate = mCandidate.Change();
    candidate.mTotalMethod = eCandidateTotal;
    candidate.mTime = time;
    candidate.mIsSet = isSet;
    // Larger sets are not stored and the old `mValues` stay, so readers must compare the count
    // with `kCandidateSize` before they use `mValues`, as `CandidateGet` does.
    if (count <= kCandidateSize) std::copy(values, values + count, candidate.mValues);
}

// True only if the candidate can stand in for evaluation at exactly this time. `CandidateSet`
// stores a warped time, so `time` has to be warped in the same way to match.
bool KFCurveNode::IsCandidateShown(KTime time) const
{
    return mCandidate->mIsSet && IsCandidate() && mCandidate->mTime == time && mLayerId == 0 &&
           GetShownCount() <= kCandidateSize;
}

// Returns the position after the last value written, which lets a parent chain its channels into
// one array. Without a candidate, nothing is written and `output` comes back unchanged.
double* KFCurveNode::CandidateGet(double* output, int) const
{
    if (!IsCandidate()) return output;
    const int count = GetShownCount();
    if (count <= kCandidateSize) return std::copy_n(mCandidate->mValues, count, output);
    if (mCurve) *output++ = mCurve->CandidateGet();
    for (int i = 0, channels = GetCount(); i < channels; ++i) output = Get(i)->CandidateGet(output);
    return output;
}

// Copies all `kCandidateSize` values whether or not a candidate is active, so `output` needs room
// for that many even if the node shows fewer.
void KFCurveNode::CandidateGetTotalCandidate(double* output, KTime& time) const
{
    std::copy_n(mCandidate->mValues, kCandidateSize, output);
    time = mCandidate->mTime;
}

// Evaluates the node and splits the result into one value per curve, the form that
// `ComputeCandidateForLayer` and `CandidateSetLayer` work with. `time` must already be warped,
// because it isn't warped again here.
void KFCurveNode::CandidateGetChannels(double* channels, KTime time)
{
    KFCurveNodeValues values(GetValueCount());
    EvaluateWarped(values.Get(), time, nullptr, true);
    ValuesToChannels(channels, values.Get());
}

// Returns the position after the values it consumed, so that the loop over the channels can hand
// the rest to the next one. A node that is itself an upper layer consumes nothing, because totals
// are kept on layer 0 only.
const double* KFCurveNode::CandidateSet(KTime time, const double* values, int layerId, int)
{
    if (mLayerId != 0) return values;
    time = GetWarpedTime(time, true);
    KFCurveNodeValues channels(GetValueCount());
    const double* const end = ValuesToChannels(channels.Get(), values);
    CandidateSetKeyless(time, channels.Get(), GetCorrectLayerID(layerId));

    const int count = int(end - values);
    CandidateStoreTotal(time, values, count, true);
    // Marks the total as not yet converted to values of a single layer.
    // `FromTotalCandidateToSpecificCandidate` tests for this and then changes it to
    // `eCandidateDerived`.
    mCandidate.Change().mSpecificMethod = eCandidateTotal;
    if (count > kCandidateSize) {
        // The node can't store this many values, so its channels store them as their own candidates.
        // Evaluation combines the channels with the other layers, so calculate which values the channels need
        // to reach the requested total.
        if (mNextLayer) ComputeCandidateForLayer(channels.Get(), channels.Get(), time, 0);
        if (mCurve) mCurve->CandidateSet(time, channels[0]);
    }
    // The first value belongs to the node's own curve, if it has one. With an own curve and two
    // channels of one curve each, the channels get values 1 and 2.
    const double* channel = channels.Get() + (mCurve ? 1 : 0);
    for (int i = 0, children = GetCount(); i < children; ++i) channel = Get(i)->CandidateSet(time, channel);
    // `CandidateStoreTotal` doesn't count the change itself, so it has to be done here.
    CountChange();
    return end;
}

// Writes the candidate into curves without keys as their constant value, so for them the change
// outlasts the candidate. Curves with keys are left alone here.
void KFCurveNode::CandidateSetKeyless(KTime time, const double* total, int layerId)
{
    // If this node is a channel, its parent sets the value of the curve.
    const bool isOwnKeyless = mCurve && !GetParent() && KeyGetCount(true) == 0;
    const auto isKeyless = [this](int i) { return Get(i)->mCurve && KeyGetCountOnChild(i) == 0; };
    const int children = GetCount();
    bool isAnyKeyless = isOwnKeyless;
    for (int i = 0; i < children && !isAnyKeyless; ++i) isAnyKeyless = isKeyless(i);
    // The layer is requested only if there is a curve to write to, because this call can create
    // the layer.
    KFCurveNode* const layer = isAnyKeyless ? GetCorrectLayer(layerId, true) : nullptr;
    if (!layer) return;

    KFCurveNodeValues values(GetValueCount());
    ComputeCandidateForLayer(values.Get(), total, time, layerId);
    const auto set = [](const KFCurveNode* node, double value) {
        KFCurve* curve = node ? node->mCurve : nullptr;
        if (!curve) return;
        curve->SetValue(float(value));
        curve->CandidateClear();
    };
    if (isOwnKeyless) set(layer, values[0]);
    // `at` is the index of the channel's first value. It advances by the channel's value count,
    // not by 1, because a channel can have several curves. Without an own curve, channels with 1,
    // 3 and 1 values start at 0, 1 and 4.
    for (int i = 0, at = mCurve ? 1 : 0; i < children; at += Get(i++)->GetValueCount()) {
        if (isKeyless(i)) set(layer->Get(i), values[at]);
    }
}

// Deactivates the total on this node and its channels by resetting the methods only. Time, values
// and the candidates of the curves stay, unlike in `CandidateClearLayer`.
void KFCurveNode::CandidateDropTotal()
{
    if (mCandidate.IsHeld()) {
        Candidate& candidate = mCandidate.Change();
        candidate.mSpecificMethod = candidate.mTotalMethod = eCandidateNone;
        CountChange();
    }
    for (int i = 0, count = GetCount(); i < count; ++i) Get(i)->CandidateDropTotal();
}

// Candidates of a single layer.

const double* KFCurveNode::CandidateSetSpecificLayer(KTime time, const double* values, int layerId)
{
    time = GetWarpedTime(time, true);
    // A total and values for a single layer exclude each other. If the total stayed active,
    // `CandidateGetSpecificLayer` would still calculate other layers from it.
    CandidateDropTotal();
    KFCurveNode* layer = GetCorrectLayer(layerId, true);
    if (!layer) return values;
    // `values` contains a value for each curve of this node, but the layer can have more curves.
    const int count = GetValueCount();
    KFCurveNodeValues channels(std::max(count, layer->GetValueCount()));
    std::copy_n(values, count, channels.Get());
    layer->CandidateSetLayer(time, channels.Get());
    // Skips the values of this node, not those of the layer, because the caller's array is laid
    // out for this node.
    return values + count;
}

// Hands out values depth first, the own curve before the channels, and returns the position of the
// first unused value. `time` must already be warped for this node.
const double* KFCurveNode::CandidateSetLayer(KTime time, const double* channels)
{
    if (mCurve) {
        const double value = *channels++;
        mCurve->CandidateSet(time, value);
        // Without keys, the constant value is the curve's only lasting value, so it is changed as
        // well and remains when the candidate is cleared.
        if (mCurve->KeyGetCount() == 0) mCurve->SetValue(float(value));
    }
    // Each channel applies its own warp on top of the time of its parent.
    for (int i = 0, count = GetCount(); i < count; ++i)
        channels = Get(i)->CandidateSetLayer(Get(i)->GetWarpedTime(time, true), channels);
    return channels;
}

// `time` ends up as the time of the last curve visited. If there are no curves, it keeps the value
// that the caller passed.
double* KFCurveNode::CandidateGetWithTime(double* output, KTime& time) const
{
    VisitCurves(*this, nullptr, false, [&output, &time](const KFCurve& curve) {
        *output++ = curve.CandidateGet();
        time = curve.CandidateGetTime();
    });
    return output;
}

// Looks for the values in three places: the total candidate, the curves of the layer, and finally
// neutral values. Only the last case returns null, and it leaves `time` unchanged.
double* KFCurveNode::CandidateGetSpecificLayer(double* output, KTime& time, int layerId)
{
    layerId = GetCorrectLayerID(layerId);
    KFCurveNode* layer = LayerGet(layerId);
    if (layer == this) FromTotalCandidateToSpecificCandidate(layerId);

    // If `layer` isn't this node, only calculate its values. Setting them as candidates would permanently
    // change the curves without keys.
    const int method = mCandidate->mSpecificMethod;
    // Another existing layer is calculated from any active total, even one already converted for
    // this node. A layer that doesn't exist is calculated only from an unconverted total and only
    // if no upper layer exists.
    const bool isPartOfTotal = layer ? layer != this && IsCandidate() && method != eCandidateNone
                                     : method == eCandidateTotal && !mNextLayer;
    if (isPartOfTotal) {
        time = mCandidate->mTime;
        CandidateGetChannels(output, time);
        ComputeCandidateForLayer(output, output, time, layerId);
        return output;
    }
    if (layer) {
        // The layer can have more curves than this node, so its values go through a buffer of its
        // own size and only as many as fit are copied to `output`.
        KFCurveNodeValues channels(layer->GetValueCount());
        layer->CandidateGetWithTime(channels.Get(), time);
        std::copy_n(channels.Get(), std::min(channels.GetCount(), GetValueCount()), output);
        return output;
    }
    GetNeutralValues(output);
    return nullptr;
}

// Turns the total into candidates on the curves of one layer. Runs once per total, because the
// method is `eCandidateDerived` afterwards and the first check then returns.
void KFCurveNode::FromTotalCandidateToSpecificCandidate(int layerId)
{
    if (mLayerId != 0 || !IsCandidate() || mCandidate->mSpecificMethod != eCandidateTotal) return;
    KFCurveNode* layer = GetCorrectLayer(layerId, true);
    if (!layer) return;
    const KTime time = mCandidate->mTime;
    KFCurveNodeValues channels(std::max(GetValueCount(), layer->GetValueCount()));
    CandidateGetChannels(channels.Get(), time);
    ComputeCandidateForLayer(channels.Get(), channels.Get(), time, layerId);
    // The stored time is already warped, so it goes directly to `CandidateSetLayer`, without the
    // warping that `CandidateSetSpecificLayer` does.
    layer->CandidateSetLayer(time, channels.Get());
    mCandidate.Change().mSpecificMethod = eCandidateDerived;
}

// Returns true even if the layer doesn't exist, so the result doesn't tell whether anything was
// cleared.
bool KFCurveNode::CandidateClear(int layerId, bool clearSubLayers)
{
    if (KFCurveNode* layer = GetLayerNode(layerId)) layer->CandidateClearLayer(clearSubLayers);
    return true;
}

void KFCurveNode::CandidateClearSubLayers()
{
    if (mNextLayer) mNextLayer->CandidateClearLayer(true);
}

void KFCurveNode::CandidateClearLayer(bool clearSubLayers)
{
    // Without `clearSubLayers`, the loop ends after this layer.
    for (KFCurveNode* layer = this; layer; layer = clearSubLayers ? layer->mNextLayer : nullptr) {
        if (layer->mCandidate.IsHeld()) {
            Candidate& candidate = layer->mCandidate.Change();
            // Has to come before the reset, which clears the flag tested here. Clearing a
            // candidate that wasn't active doesn't count as a change.
            if (candidate.mIsSet && layer->IsCandidate()) layer->CountChange();
            candidate.mSpecificMethod = candidate.mTotalMethod = eCandidateNone;
            candidate.mTime = KFCURVE_INFINITE_TIME;
            candidate.mIsSet = false;
        }
        if (layer->mCurve) layer->mCurve->CandidateClear();
        for (int i = 0, count = layer->GetCount(); i < count; ++i)
            layer->Get(i)->CandidateClearLayer(clearSubLayers);
    }
}

// Creating keys from candidates.

bool KFCurveNode::CandidateKey(int* last, int layerId, const bool* mask, bool keyNeutralValues,
                               uint32_t interpolation, uint32_t tangentMode, int continuity,
                               bool tangentOverride, KTime time, double tolerance)
{
    layerId = GetCorrectLayerID(layerId);
    // An explicit time has priority, then the time of the active candidate. If there is neither,
    // the time stays infinite, `layer` becomes null and no key is created, but the candidates are
    // still cleared at the end.
    const KTime keyTime = time != KFCURVE_INFINITE_TIME ? ObjectLayerGet()->GetWarpedTime(time, true)
                          : IsCandidate()               ? mCandidate->mTime
                                                        : KFCURVE_INFINITE_TIME;
    // Has to be checked before `GetCorrectLayer`, which can create the layer. A new layer has no
    // earlier angles that the result should stay close to.
    const bool hadLayer = LayerGet(layerId) != nullptr;
    KFCurveNode* const layer = keyTime != KFCURVE_INFINITE_TIME ? GetCorrectLayer(layerId, true) : nullptr;
    if (layer) {
        const int count = std::max(GetValueCount(), layer->GetValueCount());
        const bool hasTotal = mCandidate->mSpecificMethod != eCandidateNone;
        KFCurveNodeValues channels(count);
        if (keyNeutralValues) {
            GetNeutralValues(channels.Get());
        } else if (hasTotal) {
            // Reads the total at the time of the candidate, but subtracts the other layers at the
            // time of the key. If the total is 10 and the other layers add up to 4 at `keyTime`,
            // the layer gets 6.
            CandidateGetChannels(channels.Get(), IsCandidate() ? mCandidate->mTime : keyTime);
            ComputeCandidateForLayer(channels.Get(), channels.Get(), keyTime, layerId);
        } else {
            layer->EvaluateLayer(channels.Get(), keyTime, nullptr, true);
        }

        double current[3];
        // Different angles can describe the same rotation, so take those nearest to the current
        // ones. If the current angle is 5 degrees, -10 is better than 350, which would make the
        // interpolation between keys turn almost full circle.
        if (hasTotal && hadLayer && GetEvaluatedLayerType() == KFCURVENODE_LAYER_EULER &&
            layer->EvaluateLast(current, 3, keyTime, nullptr)) {
            // The angles are the last three values. With 4 values, they start at index 1.
            double* const angles = channels.Get() + GetValueCount() - 3;
            KgeRVector nearest;
            KQDRotationOrder(mRotationOrder).V2VRef(nearest, KgeRVector(angles), KgeRVector(current));
            std::copy_n(static_cast<const double*>(nearest), 3, angles);
        }
        // Keys are made from the candidates of the curves, so the values have to be stored there
        // first. This also stores `keyTime`, so no separate time is passed on.
        layer->CandidateSetLayer(keyTime, channels.Get());
        CandidateKeySpecificLayer(last, layerId, mask, interpolation, tangentMode, continuity,
                                  tangentOverride, KFCURVE_INFINITE_TIME, tolerance);
    }
    // Runs even if no key was created, and clears all layers starting from the object layer.
    ObjectLayerGet()->CandidateClear(0, true);
    return true;
}

// Calls `visit` for the curves that `mask` selects. Unlike `VisitCurves`, skips all descendants of a channel
// that isn't selected.
template <typename Visitor>
static void VisitChosenCurves(const KFCurveNode& node, const bool* mask, const Visitor& visit)
{
    // The own curve uses entry 0 of the mask it receives. Channel `i` receives the mask shifted by
    // `i`, so its own curve tests the same entry that selected the channel. A null mask selects
    // everything.
    if (node.FCurveGet() && (!mask || mask[0])) visit(*node.FCurveGet());
    for (int i = 0, count = node.GetCount(); i < count; ++i) {
        if (!mask || mask[i]) VisitChosenCurves(*node.Get(i), mask ? mask + i : nullptr, visit);
    }
}

bool KFCurveNode::CandidateKeySpecificLayer(int* last, int layerId, const bool* mask, uint32_t interpolation,
                                            uint32_t tangentMode, int continuity, bool tangentOverride,
                                            KTime time, double tolerance)
{
    // Only looks the layer up. If it doesn't exist, no key is created, but the result is still
    // true.
    if (const KFCurveNode* layer = GetLayerNode(layerId)) {
        VisitChosenCurves(*layer, mask, [&](KFCurve& curve) {
            curve.CandidateKey(last, interpolation, tangentMode, continuity, tangentOverride, time,
                               tolerance);
        });
    }
    return true;
}

// Calculating the values that a layer needs so that all layers combined result in given values.

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveAdd(double* values, KTime time, int layerId, int* hint)
{
    // Adds to what `values` already contains. If a layer has a different number of curves, only
    // the values that both have are combined.
    const int count = GetValueCount();
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (layer->mLayerId == layerId) continue;
        KFCurveNodeValues added(layer->GetValueCount());
        layer->EvaluateLayer(added.Get(), time, hint, false);
        for (int i = 0; i < std::min(count, added.GetCount()); ++i) values[i] += added[i];
    }
}

void KFCurveNode::EvaluateCurvesExceptLayerRecursiveMult(double* values, KTime time, int layerId, int* hint)
{
    // `values` has to start with neutral factors, because a start value of 0 would make every
    // product 0.
    const int count = GetValueCount();
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (layer->mLayerId == layerId) continue;
        KFCurveNodeValues factors(layer->GetValueCount());
        layer->EvaluateLayer(factors.Get(), time, hint, false);
        for (int i = 0; i < std::min(count, factors.GetCount()); ++i) values[i] *= factors[i];
    }
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                             int* hint)
{
    // Stops at the first layer whose ID isn't lower, so this relies on the layers being linked in
    // ascending order of ID.
    for (KFCurveNode* layer = this; layer && layer->mLayerId < layerId; layer = layer->mNextLayer)
        layer->RotateEuler(rotation, time, hint);
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveEulerXYZ(KgeRMatrix& rotation, KTime time, int layerId,
                                                            int* hint)
{
    // The list starts at this node, so lower layers are passed over instead of ending the loop.
    // The layer itself doesn't have to exist: with layers 0, 1 and 3 and `layerId` 2, layers 0 and
    // 1 come before and layer 3 comes after.
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (layer->mLayerId > layerId) layer->RotateEuler(rotation, time, hint);
    }
}

void KFCurveNode::EvaluateCurvesBeforeLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                         int* hint)
{
    for (KFCurveNode* layer = this; layer && layer->mLayerId < layerId; layer = layer->mNextLayer)
        layer->RotateQuaternion(rotation, time, hint);
}

void KFCurveNode::EvaluateCurvesAfterLayerRecursiveQuat(KgeQuaternion& rotation, KTime time, int layerId,
                                                        int* hint)
{
    for (KFCurveNode* layer = this; layer; layer = layer->mNextLayer) {
        if (layer->mLayerId > layerId) layer->RotateQuaternion(rotation, time, hint);
    }
}

void KFCurveNode::RotateEuler(KgeRMatrix& rotation, KTime time, int* hint)
{
    double angles[3];
    // A layer without a result leaves the rotation as it is, as if it didn't rotate.
    if (!EvaluateLast(angles, 3, time, hint)) return;
    KgeRMatrix own;
    KgeAnglesToMatrix(own, angles, mRotationOrder);
    // Multiplies on the right, so that lower layers end up on the left. `ComputeCandidateForLayer`
    // relies on this order when it solves for a layer.
    KgeRotationMult(rotation, rotation, own);
}

void KFCurveNode::RotateQuaternion(KgeQuaternion& rotation, KTime time, int* hint)
{
    double own[4];
    if (EvaluateLast(own, 4, time, hint)) KgeQuaternionMult(rotation, rotation, own);
}

// Returns the inverse rotation. The quaternion doesn't have to be normalized.
static KgeQuaternion GetConjugate(const KgeQuaternion& q)
{
    // Negating x, y and z reverses the rotation. If the length isn't 1, the result differs from
    // the exact inverse only by a positive factor, which doesn't change the rotation.
    return KgeQuaternion(-q.x, -q.y, -q.z, q.w);
}

// Inverts the way the layers are combined: takes the contribution of all other layers out of
// `total`, and what remains is what this layer has to supply. Callers pass the same array as
// `output` and `total`, so each case must read a value before overwriting it.
void KFCurveNode::ComputeCandidateForLayer(double* output, const double* total, KTime time, int layerId,
                                           int* hint)
{
    layerId = GetCorrectLayerID(layerId);
    const int count = GetValueCount();
    KFCurveNodeValues others(count);
    switch (GetEvaluatedLayerType()) {
        case KFCURVENODE_LAYER_ADD:
        case KFCURVENODE_LAYER_ADD_GROUP:
            EvaluateCurvesExceptLayerRecursiveAdd(others.Get(), time, layerId, hint);
            // For example, if the total is 10 and the other layers contribute 3 and 2, this layer
            // needs 5.
            for (int i = 0; i < count; ++i) output[i] = total[i] - others[i];
            break;
        case KFCURVENODE_LAYER_MULTIPLY: {
            GetNeutralValues(others.Get());
            EvaluateCurvesExceptLayerRecursiveMult(others.Get(), time, layerId, hint);
            // If the other layers scale by 0, the value of this layer has no effect, so keep the current
            // value.
            KFCurveNode* layer = LayerGet(layerId);
            // The buffer covers the larger count, because `EvaluateLayer` fills in the values of
            // the layer and the loop below reads `count` of them. If the layer doesn't exist, the
            // neutral values remain.
            KFCurveNodeValues current(std::max(count, layer ? layer->GetValueCount() : 0));
            GetNeutralValues(current.Get());
            if (layer) layer->EvaluateLayer(current.Get(), time, hint, false);
            // For example, if the total is 12 and the other layers scale by 2 and 3, this layer
            // needs 2.
            for (int i = 0; i < count; ++i) output[i] = others[i] != 0 ? total[i] / others[i] : current[i];
            break;
        }
        case KFCURVENODE_LAYER_EULER: {
            // total = before * layer * after. Solve this for the rotation of the layer.
            KgeRMatrix rotation, before, after, undoAfter;
            KgeAnglesToMatrix(rotation, total + count - 3, mRotationOrder);
            EvaluateCurvesBeforeLayerRecursiveEulerXYZ(before, time, layerId, hint);
            EvaluateCurvesAfterLayerRecursiveEulerXYZ(after, time, layerId, hint);
            // The transpose of a rotation matrix is its inverse. `undoAfter` is still the identity
            // here, so the product is just the inverse of `after`.
            KgeRotationMultTranspose(undoAfter, after, undoAfter);
            // Matrix products can't be reordered, so `before` is removed from the left and `after`
            // from the right. If all rotate about the same axis, a total of 90 degrees with 20
            // before and 30 after leaves 40.
            KgeRotationMultTranspose(rotation, before, rotation);
            KgeRotationMult(rotation, rotation, undoAfter);
            // Values in front of the three angles aren't part of the rotation and are passed
            // through.
            std::copy(total, total + count - 3, output);
            KgeMatrixToAngles(output + count - 3, rotation, mRotationOrder);
            break;
        }
        case KFCURVENODE_LAYER_QUATERNION: {
            KgeQuaternion rotation(total + count - 4), before, after;
            EvaluateCurvesBeforeLayerRecursiveQuat(before, time, layerId, hint);
            EvaluateCurvesAfterLayerRecursiveQuat(after, time, layerId, hint);
            // Same solution as for the matrices, with the conjugates in place of the transposes.
            KgeQuaternionMult(rotation, GetConjugate(before), rotation);
            KgeQuaternionMult(rotation, rotation, GetConjugate(after));

            // A quaternion and its negative are the same rotation. Choose the one that is nearer to the
            // current value of the layer.
            double current[] = {0, 0, 0, 1};
            // If the layer doesn't exist, the comparison uses the identity. The dot product is
            // then just `rotation.w`, so a w of -0.5 is flipped to 0.5.
            if (KFCurveNode* layer = LayerGet(layerId)) layer->EvaluateLast(current, 4, time, hint);
            const bool isOpposite = KgeDot(rotation, current) + rotation.w * current[3] < 0;
            std::copy(total, total + count - 4, output);
            for (int i = 0; i < 4; ++i) output[count - 4 + i] = isOpposite ? -rotation[i] : rotation[i];
            break;
        }
        default:
            // For other layer types, the other layers are ignored and the layer gets the total
            // itself.
            std::copy(total, total + count, output);
            break;
    }
}

// Fields of the total candidate, which contains the values of the node with all its layers combined.

void KFCurveNode::SetCandidateSpecificMethod(int method)
{
    mCandidate.Change().mSpecificMethod = method;
    CandidateFieldSet();
}

void KFCurveNode::SetCandidateTotalMethod(int method)
{
    mCandidate.Change().mTotalMethod = method;
    CandidateFieldSet();
}

void KFCurveNode::SetCandidateTotalTime(KTime time)
{
    mCandidate.Change().mTime = time;
    CandidateFieldSet();
}

void KFCurveNode::SetCandidateTotalValue(const double* values)
{
    // Reads `kCandidateSize` values regardless of how many the node shows, so the caller's array
    // must be at least that long.
    std::copy_n(values, kCandidateSize, mCandidate.Change().mValues);
    CandidateFieldSet();
}

// Shared last step of the setters above. Each of them changes one field, and the first call
// already marks the candidate as set, even if the other fields haven't been assigned yet.
void KFCurveNode::CandidateFieldSet()
{
    mCandidate.Change().mIsSet = true;
    CountChange();
}

// Storing and restoring candidates.

void KFCurveNode::GetCandidateState(KFCurveNodeCandidateState& state) const
{
    KFCurveNodeCandidateState* to = &state;
    // `to` advances together with `layer`. This works because the end of the loop body creates the
    // state for the next layer before the step moves on to it.
    for (const KFCurveNode* layer = this; layer; layer = layer->mNextLayer, to = to->mLayer.get()) {
        const Candidate& candidate = *layer->mCandidate;
        to->mSpecificMethod = candidate.mSpecificMethod;
        to->mTotalMethod = candidate.mTotalMethod;
        std::copy_n(candidate.mValues, kCandidateSize, to->mTotalValue);
        to->mTotalTime = candidate.mTime;
        to->mTotalIsSet = candidate.mIsSet;
        if (const KFCurve* curve = layer->mCurve) {
            to->mSpecificValue = curve->CandidateGet();
            // The constant value is saved too, because setting a candidate overwrites it on curves
            // without keys.
            to->mCurveValue = curve->GetValue();
            to->mSpecificTime = curve->CandidateGetTime();
            to->mSpecificIsSet = curve->IsCandidateSet();
        }
        for (int i = 0; i < KFCurveNodeCandidateState::kChannelCount; ++i) {
            // The state can be reused, so channels from an earlier call are removed even if this
            // node doesn't have them.
            to->mChannels[i].reset();
            if (!layer->Get(i)) continue;
            to->mChannels[i] = std::make_unique<KFCurveNodeCandidateState>();
            layer->Get(i)->GetCandidateState(*to->mChannels[i]);
        }
        to->mLayerId = layer->mLayerId;
        // After the last layer, this also removes layers that are left from an earlier call.
        to->mLayer.reset(layer->mNextLayer ? new KFCurveNodeCandidateState : nullptr);
    }
}

void KFCurveNode::SetCandidateState(const KFCurveNodeCandidateState& state, bool destroyMissingLayers)
{
    // Layers are matched by ID, not by position, because either side can have layers that the
    // other lacks.
    const auto hasLayer = [&state](int layerId) {
        for (const KFCurveNodeCandidateState* from = &state; from; from = from->mLayer.get()) {
            if (from->mLayerId == layerId) return true;
        }
        return false;
    };
    // Looks at the next layer, so that `layer` stays linked when that one is removed. After a
    // removal it doesn't advance, because a different layer follows now. With layers 0, 1 and 2
    // and a state of 0 and 2, layer 1 is removed, then 2 is checked and kept.
    for (KFCurveNode* layer = this; destroyMissingLayers && mLayerId == 0 && layer->mNextLayer;) {
        if (hasLayer(layer->mNextLayer->mLayerId)) {
            layer = layer->mNextLayer;
        } else {
            KFCurveNode* removed = layer->LayerUnlink();
            // The unlinked layer is no longer reachable from this node, so it has to be released
            // here.
            Release(removed);
        }
    }

    for (const KFCurveNodeCandidateState* from = &state; from; from = from->mLayer.get()) {
        // The first state always goes to this node, whatever its ID is. Layers that exist only in
        // the state are skipped, not created.
        KFCurveNode* layer = from == &state ? this : LayerGet(from->mLayerId);
        if (!layer) continue;
        Candidate& candidate = layer->mCandidate.Change();
        candidate.mSpecificMethod = from->mSpecificMethod;
        candidate.mTotalMethod = from->mTotalMethod;
        std::copy_n(from->mTotalValue, kCandidateSize, candidate.mValues);
        candidate.mTime = from->mTotalTime;
        candidate.mIsSet = from->mTotalIsSet;
        layer->CountChange();
        if (KFCurve* curve = layer->mCurve) {
            // Passes the flag along with the values, so a candidate that wasn't set when it was
            // saved is restored as not set.
            curve->CandidateStore(from->mSpecificTime, from->mSpecificValue, from->mSpecificIsSet);
            curve->SetValue(float(from->mCurveValue));
        }
        for (int i = 0; i < KFCurveNodeCandidateState::kChannelCount; ++i) {
            // Channels that exist on only one side are skipped. The recursion also restores the
            // layers and channels below each channel.
            if (from->mChannels[i] && layer->Get(i)) layer->Get(i)->SetCandidateState(*from->mChannels[i]);
        }
    }
}

}  // namespace zemsdk_vq_infra
