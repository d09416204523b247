#pragma once

#include <optional>
#include <vector>

#include "zemfilesdk/animation/curve_node.h"

namespace zemsdk_vq_infra {

/// The node and the layers behind it; with a list of ascending ids, those of them that it names.
std::vector<KFCurveNode*> KFCurveListLayers(KFCurveNode& node, const KArrayTemplate<int>* layerIds = nullptr);

/// For each curve of the model, in the order of their values, the node at the same place of another tree, or
/// null where that tree has none.
std::vector<KFCurveNode*> KFCurveMatchChannels(const KFCurveNode& model, KFCurveNode& tree);

/// Called before each new key, it doubles the room of a curve. By itself a curve grows in fixed steps, which
/// is too slow for millions of keys.
inline KFCurve& KFCurveReserveAhead(KFCurve& curve)
{
    const int count = curve.KeyGetCount();
    if ((count & (count - 1)) == 0 && count <= INT32_MAX / 4) curve.ResizeKeyBuffer(2 * count);
    return curve;
}

/// What some layers of a node amount to at a time, without time warps.
///
/// There is one value for each curve of the node, as in evaluation, whatever shape a file has given to the
/// node and its layers. A result lasts until the next one is asked for.
class KFCurveLayerValues {
public:
    using Values = std::vector<double>;

    KFCurveLayerValues(KFCurveNode& node, std::vector<KFCurveNode*> layers);

    /// The values that change nothing.
    static Values GetNeutral(const KFCurveNode& layer);

    /// All layers together.
    Values& Combine(KTime time);
    /// What one layer must hold so that, with the others, it gives the values of the desired node.
    Values& Solve(KTime time, int layerId, KFCurveNode& desired);

    /// Turns the angles of a rotation into the equal ones next to those of the call before, or to 0.
    void MakeContinuous(Values& values);

private:
    using LayerIterator = std::vector<KFCurveNode*>::const_iterator;

    // Evaluates one layer into mLayerValues, and returns how many values it has given.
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

/// Goes through the times at which the layers of a node have keys, exact to the tick.
class KFCurveLayerKeys {
public:
    struct Curve {
        const KFCurve* mCurve;
        int mChannel;  ///< Its place among the values of its layer.
        int mHint;
    };

    explicit KFCurveLayerKeys(KFCurveNode& node);

    std::vector<Curve>& GetCurves() { return mCurves; }

    /// The time of the first key after a time, or from it on; nothing when there is none.
    std::optional<KTime> FindAfter(KTime time) { return Find(time, false); }
    std::optional<KTime> FindFrom(KTime time) { return Find(time, true); }
    /// The channels that have a key at the time that was found last, each once.
    const std::vector<int>& GetChannels() const { return mChannels; }

private:
    std::optional<KTime> Find(KTime time, bool isIncluded);

    std::vector<Curve> mCurves;
    std::vector<int> mChannels;
};

}  // namespace zemsdk_vq_infra
