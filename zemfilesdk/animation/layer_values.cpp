// Combines the values and finds the keys of several layers of a curve node, for plotting and merging.

#include <algorithm>
#include <cmath>
#include <utility>

#include "zemfilesdk/animation/curve_node_p.h"
#include "zemfilesdk/animation/layer_values_p.h"
#include "zemfilesdk/animation/transform.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kAngleCount = 3;
constexpr int kQuaternionSize = 4;

void MatchChannels(const KFCurveNode& model, KFCurveNode* tree, std::vector<KFCurveNode*>& channels)
{
    if (model.FCurveGet()) channels.push_back(tree);
    for (int i = 0, count = model.GetCount(); i < count; ++i)
        MatchChannels(*model.Get(i), tree ? tree->Get(i) : nullptr, channels);
}

}  // namespace

std::vector<KFCurveNode*> KFCurveListLayers(KFCurveNode& node, const KArrayTemplate<int>* layerIds)
{
    std::vector<KFCurveNode*> layers;
    int position = 0;
    for (KFCurveNode* layer = &node; layer; layer = layer->LayerGet()) {
        if (layerIds) {
            const int id = layer->GetLayerID();
            while (position < layerIds->GetCount() && (*layerIds)[position] < id) ++position;
            if (position == layerIds->GetCount() || (*layerIds)[position] != id) continue;
        }
        layers.push_back(layer);
    }
    return layers;
}

std::vector<KFCurveNode*> KFCurveMatchChannels(const KFCurveNode& model, KFCurveNode& tree)
{
    std::vector<KFCurveNode*> channels;
    MatchChannels(model, &tree, channels);
    return channels;
}

// Values.

KFCurveLayerValues::KFCurveLayerValues(KFCurveNode& node, std::vector<KFCurveNode*> layers)
    : mNode(node), mType(node.GetEvaluatedLayerType()), mLayers(std::move(layers)), mNeutral(GetNeutral(node))
{
}

KFCurveLayerValues::Values KFCurveLayerValues::GetNeutral(const KFCurveNode& layer)
{
    Values values(size_t(layer.GetValueCount()));
    layer.GetNeutralValues(values.data());
    return values;
}

int KFCurveLayerValues::Evaluate(KFCurveNode& layer, KTime time)
{
    mLayerValues.resize(std::max(mLayerValues.size(), size_t(layer.GetValueCount())));
    // Without a hint, each curve starts its search at the key that it found last.
    return int(layer.EvaluateLayer(mLayerValues.data(), time, nullptr, false) - mLayerValues.data());
}

void KFCurveLayerValues::Combine(Values& values, KTime time, LayerIterator first, LayerIterator end)
{
    values = mNeutral;
    for (; first != end; ++first) {
        KFCurveNode& layer = **first;
        const int count = Evaluate(layer, time);
        if (&layer == &mNode) {
            // Copy the values of the node itself, because `LayerCombine` ignores them if the layer type is
            // unknown.
            std::copy_n(mLayerValues.begin(), std::min(size_t(count), values.size()), values.begin());
        } else {
            // `LayerCombine` uses the type and the rotation order of the node that it is called on. If the
            // layer has the same type as `mNode`, call it on `mNode`, whose rotation order applies to all
            // layers.
            const KFCurveNode& rule = layer.GetEvaluatedLayerType() == mType ? mNode : layer;
            rule.LayerCombine(values.data(), int(values.size()), mLayerValues.data(), count);
        }
    }
}

KFCurveLayerValues::Values& KFCurveLayerValues::Combine(KTime time)
{
    Combine(mResult, time, mLayers.begin(), mLayers.end());
    return mResult;
}

// Inverts the rotation at the end of `values`. If the node itself has a curve, the value of this curve comes
// before the rotation.
void KFCurveLayerValues::InvertRotation(Values& values) const
{
    if (mType == KFCURVENODE_LAYER_QUATERNION) {
        double* const axis = values.data() + values.size() - kQuaternionSize;
        for (int i = 0; i < 3; ++i) axis[i] = -axis[i];
        return;
    }
    double* const angles = values.data() + values.size() - kAngleCount;
    KgeRMatrix rotation, inverse;
    KgeAnglesToMatrix(rotation, angles, mNode.GetRotationOrder());
    KgeRotationMultTranspose(inverse, rotation, KgeRMatrix());
    KgeMatrixToAngles(angles, inverse, mNode.GetRotationOrder());
}

KFCurveLayerValues::Values& KFCurveLayerValues::Solve(KTime time, int layerId, KFCurveNode& desired)
{
    const auto belowEnd = std::find_if(mLayers.begin(), mLayers.end(), [layerId](const KFCurveNode* layer) {
        return layer->GetLayerID() >= layerId;
    });
    const auto above = std::find_if(belowEnd, mLayers.end(), [layerId](const KFCurveNode* layer) {
        return layer->GetLayerID() > layerId;
    });
    Combine(mBelow, time, mLayers.begin(), belowEnd);
    Combine(mAbove, time, above, mLayers.end());
    mResult = mNeutral;
    const int count = int(mResult.size());
    const int desiredCount = Evaluate(desired, time);
    std::copy_n(mLayerValues.begin(), std::min(count, desiredCount), mResult.begin());

    switch (mType) {
        case KFCURVENODE_LAYER_ADD:
        case KFCURVENODE_LAYER_ADD_GROUP:
            for (size_t i = 0; i < mResult.size(); ++i) mResult[i] = mResult[i] - mBelow[i] - mAbove[i];
            break;
        case KFCURVENODE_LAYER_MULTIPLY:
            for (size_t i = 0; i < mResult.size(); ++i) {
                const double others = mBelow[i] * mAbove[i];
                mResult[i] = others != 0 ? mResult[i] / others : 1.0;
            }
            break;
        case KFCURVENODE_LAYER_EULER:
        case KFCURVENODE_LAYER_QUATERNION:
            if (belowEnd != mLayers.begin()) {
                InvertRotation(mBelow);
                mNode.LayerCombine(mBelow.data(), count, mResult.data(), count);
                const int size = mType == KFCURVENODE_LAYER_EULER ? kAngleCount : kQuaternionSize;
                std::copy(mBelow.end() - size, mBelow.end(), mResult.end() - size);
            }
            if (above != mLayers.end()) {
                InvertRotation(mAbove);
                mNode.LayerCombine(mResult.data(), count, mAbove.data(), count);
            }
            break;
        default:
            break;
    }
    return mResult;
}

void KFCurveLayerValues::MakeContinuous(Values& values)
{
    if (mType != KFCURVENODE_LAYER_EULER) return;
    double* const angles = values.data() + values.size() - kAngleCount;
    KgeRVector nearest;
    KQDRotationOrder(mNode.GetRotationOrder())
        .V2VRef(nearest, KgeRVector(angles), KgeRVector(mPreviousAngles));
    for (int i = 0; i < kAngleCount; ++i) {
        // Skip angles that aren't finite, so that they don't affect all later samples.
        if (std::isfinite(nearest[i])) mPreviousAngles[i] = angles[i] = nearest[i];
    }
}

// Keys.

KFCurveLayerKeys::KFCurveLayerKeys(KFCurveNode& node)
{
    for (const KFCurveNode* layer : KFCurveListLayers(node)) {
        int channel = 0;
        VisitCurves(*layer, nullptr, false, [&](const KFCurve& curve) {
            mCurves.push_back({&curve, channel++, 0});
        });
    }
    // Sort the curves by channel, so that `Find` can list each channel only once.
    std::stable_sort(mCurves.begin(), mCurves.end(),
                     [](const Curve& a, const Curve& b) { return a.mChannelIndex < b.mChannelIndex; });
}

std::optional<KTime> KFCurveLayerKeys::Find(KTime time, bool isIncluded)
{
    std::optional<KTime> first;
    mChannelIndices.clear();
    for (Curve& entry : mCurves) {
        const KFCurvePlace place = entry.mCurve->KeyFindPlace(time, &entry.mHint);
        const int key = isIncluded ? place.GetFirstKeyFrom() : place.GetFirstKeyAfter();
        if (key >= entry.mCurve->KeyGetCount()) continue;
        const KTime keyTime = entry.mCurve->KeyGetTime(key);
        if (!first || keyTime < *first) {
            first = keyTime;
            mChannelIndices.assign(1, entry.mChannelIndex);
        } else if (keyTime == *first && mChannelIndices.back() != entry.mChannelIndex) {
            mChannelIndices.push_back(entry.mChannelIndex);
        }
    }
    return first;
}

}  // namespace zemsdk_vq_infra
