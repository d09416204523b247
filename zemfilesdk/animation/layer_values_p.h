#pragma once

#include <optional>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"

namespace zemsdk_vq_infra {

/// Returns the layers of `node`. The first layer is the node itself. If `layerIds` isn't null, returns only
/// the layers with these ids, which must be in ascending order.
std::vector<KFCurveNode*> KFCurveListLayers(KFCurveNode& node, const KArrayTemplate<int>* layerIds = nullptr);

/// For each node in `model` that has a curve, finds the node at the same position in `tree`, or null if there
/// is none. The results are in the order in which `KFCurveNode::Evaluate` writes the values of `model`.
std::vector<KFCurveNode*> KFCurveMatchChannels(const KFCurveNode& model, KFCurveNode& tree);

/// Doubles the capacity of the curve whenever its number of keys is a power of 2. Call this before you append
/// a key: by default, a curve grows in fixed steps, which is too slow for millions of keys.
inline KFCurve& KFCurveReserveAhead(KFCurve& curve)
{
    const int count = curve.KeyGetCount();
    if ((count & (count - 1)) == 0 && count <= INT32_MAX / 4) curve.ResizeKeyBuffer(2 * count);
    return curve;
}

/// Calculates the combined values of several layers of a node at a given time. Ignores time warps.
///
/// The result has one value for each curve of the node, even if some layers have more or fewer curves. It is
/// valid until the next call of `Combine` or `Solve`.
class KFCurveLayerValues {
public:
    using Values = std::vector<double>;

    KFCurveLayerValues(KFCurveNode& node, std::vector<KFCurveNode*> layers);

    /// Returns the values that have no effect in a layer of this type, such as 1 if layers are multiplied.
    static Values GetNeutral(const KFCurveNode& layer);

    /// Returns the combined values of all layers.
    Values& Combine(KTime time);
    /// Returns the values that the layer `layerId` needs, so that the combined values of all layers are those
    /// of `desired`.
    Values& Solve(KTime time, int layerId, KFCurveNode& desired);

    /// If the values are Euler angles, replaces them with those that describe the same rotation and are
    /// nearest to the angles of the previous call. In the first call, they are nearest to 0.
    void MakeContinuous(Values& values);

private:
    using LayerIterator = std::vector<KFCurveNode*>::const_iterator;

    // Writes the values of one layer to `mLayerValues`, and returns their number.
    int Evaluate(KFCurveNode& layer, KTime time);
    void Combine(Values& values, KTime time, LayerIterator first, LayerIterator end);
    void InvertRotation(Values& values) const;

    KFCurveNode& mNode;
    const int mType;
    const std::vector<KFCurveNode*> mLayers;
    const Values mNeutral;
    Values mResult, mBelow, mAbove, mLayerValues;
    double mPreviousAngles[3] = {};
};

/// Finds the times at which the layers of a node have keys, exact to the tick.
class KFCurveLayerKeys {
public:
    struct Curve {
        const KFCurve* mCurve;
        int mChannelIndex;  ///< The index of the curve in its layer.
        int mHint;
    };

    explicit KFCurveLayerKeys(KFCurveNode& node);

    std::vector<Curve>& GetCurves() { return mCurves; }

    /// `FindAfter` returns the time of the first key after `time`, and `FindFrom` that of the first key at or
    /// after `time`. Both return nothing if there is no such key.
    std::optional<KTime> FindAfter(KTime time) { return Find(time, false); }
    std::optional<KTime> FindFrom(KTime time) { return Find(time, true); }
    /// Returns the indexes of the channels that have a key at the time that `FindAfter` or `FindFrom`
    /// returned last. Each channel is listed once.
    const std::vector<int>& GetChannelIndices() const { return mChannelIndices; }

private:
    std::optional<KTime> Find(KTime time, bool isIncluded);

    std::vector<Curve> mCurves;
    std::vector<int> mChannelIndices;
};

}  // namespace zemsdk_vq_infra
