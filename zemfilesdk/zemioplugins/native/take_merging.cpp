#include "zemfilesdk/zemioplugins/native/take_merging_p.h"

#include <algorithm>
#include <map>
#include <memory>
#include <vector>

#include "zemfilesdk/animation/constant_key_reducer.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_settings.h"
#include "zemfilesdk/animation/curve_utilities.h"
#include "zemfilesdk/animation/rotation_filter.h"
#include "zemfilesdk/animation/time_shift_and_scale.h"
#include "zemfilesdk/core/document_walk_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/take_index_p.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr KTime kDefaultPeriod(KTime::kSecondTicks / 30);

/// Calls `visit` for the node, its descendants, and the layers of all these nodes.
template <class Visit>
void VisitNodes(KFCurveNode& node, const Visit& visit)
{
    visit(node);
    for (int i = 0; i < node.GetCount(); ++i) VisitNodes(*node.Get(i), visit);
    if (KFCurveNode* layer = node.LayerGet()) VisitNodes(*layer, visit);
}

/// Returns the time warp of the node, or null. Ignores a time warp without a curve, because it has no effect.
KFCurveNode* GetTimeWarp(const KFCurveNode& node)
{
    KFCurveNode* timeWarp = node.TimeWarpGet();
    return timeWarp && timeWarp->GetValueCount() > 0 ? timeWarp : nullptr;
}

/// The time warps of a node's ancestors, starting with the outermost one.
class KTimeWarpChain {
public:
    bool IsPlain() const { return mTimeWarps.empty(); }
    KFCurveNode& GetOutermost() const { return *mTimeWarps.front(); }

    KTimeWarpChain Under(KFCurveNode* timeWarp) const
    {
        KTimeWarpChain timeWarps = *this;
        if (timeWarp) timeWarps.mTimeWarps.push_back(timeWarp);
        return timeWarps;
    }

    KTime GetTime(KTime time) const
    {
        for (KFCurveNode* timeWarp : mTimeWarps) {
            std::vector<double> seconds(size_t(timeWarp->GetValueCount()));
            timeWarp->GeneralEvaluate(seconds.data(), time);
            time.SetSecondDouble(seconds[0]);
        }
        return time;
    }

private:
    std::vector<KFCurveNode*> mTimeWarps;
};

/// Replaces the layers of a node, and all time warps that affect it, with ordinary keys.
class KBaking {
public:
    KBaking(KFCurveNode& node, const KTimeWarpChain& timeWarps)
        : mNode(node), mTimeWarpChain(timeWarps), mIsMixed(node.LayerGet() || node.GetUseQuaternion())
    {
        VisitNodes(mNode, [this](KFCurveNode& part) {
            if (KFCurve* curve = part.FCurveGet()) mMoves = mMoves || curve->KeyGetCount() > 1;
            mHasWarp = mHasWarp || part.TimeWarpGet();
        });
    }

    bool IsNeeded() const { return mNode.LayerGet() || mHasWarp || !mTimeWarpChain.IsPlain(); }

    /// Returns false and leaves the node unchanged if it would need too many keys.
    bool Run()
    {
        if (mIsMixed || mMoves) {
            if (!Sample()) return false;
            // The samples are Euler angles, not quaternions.
            if (mNode.GetLayerType() == KFCURVENODE_LAYER_QUATERNION)
                mNode.SetLayerType(KFCURVENODE_LAYER_EULER);
            CopySamples(mNode, *mSamples);
        }
        mNode.LayerSet(nullptr);
        VisitNodes(mNode, [](KFCurveNode& part) { part.TimeWarpSet(nullptr); });
        return true;
    }

private:
    /// Finds the time span to sample. If a time warp affects the whole node, this is the span of the
    /// outermost such warp. Otherwise, it is the span of all keys of the node, its channels and their time
    /// warps.
    void FindSpan(KTime& start, KTime& stop) const
    {
        const KFCurveNode* outermost =
            mTimeWarpChain.IsPlain() ? GetTimeWarp(mNode) : &mTimeWarpChain.GetOutermost();
        if (outermost) {
            outermost->GetAnimationInterval(start, stop);
            return;
        }
        mNode.GetAnimationInterval(start, stop);
        VisitNodes(mNode, [&](KFCurveNode& part) {
            if (part.TimeWarpGet()) part.TimeWarpGet()->GetAnimationInterval(start, stop);
        });
    }

    bool Sample()
    {
        KTime start = KFCURVE_INFINITE_TIME, stop = KFCURVE_MINUS_INFINITE_TIME;
        FindSpan(start, stop);
        const KTime period = KFCURVE_GetPlotPeriod() < KTime(1) ? kDefaultPeriod : KFCURVE_GetPlotPeriod();
        // There can be two more samples than whole periods: one at the start, and one after the stop.
        const uint64_t periods =
            start <= stop ? (uint64_t(stop.Get()) - uint64_t(start.Get())) / uint64_t(period.Get()) : 0;
        if (periods > KFCurveUtils::kMaxSampleCount - 2) return false;

        mSamples.reset(mNode.CloneTemplate(false, false, true));
        if (mNode.GetLayerType() == KFCURVENODE_LAYER_QUATERNION)
            mSamples->SetLayerType(KFCURVENODE_LAYER_EULER);
        VisitNodes(*mSamples, [&](KFCurveNode& part) {
            if (KFCurve* curve = part.FCurveGet()) curve->ResizeKeyBuffer(int(periods) + 2);
        });
        const bool isRotation = mIsMixed && mSamples->GetLayerType() == KFCURVENODE_LAYER_EULER;

        std::vector<double> values(size_t(mNode.GetValueCount()));
        const auto evaluate = [&](KTime time) {
            mNode.GeneralEvaluate(values.data(), mTimeWarpChain.GetTime(time));
            return values.data();
        };
        mSamples->SetValue(evaluate(start <= stop ? start : KTime(0)));
        if (start > stop) return true;
        for (KTime time = start;; time += period) {
            mSamples->KeyAppend(time, evaluate(time), isRotation);
            if (time >= stop || KFCURVE_INFINITE_TIME - period < time) return true;
        }
    }

    /// Replaces the keys of `to` and its channels with the samples in `from`. Unless `mIsMixed` is true,
    /// skips curves with at most one key: they are constant, so they don't need samples.
    void CopySamples(KFCurveNode& to, KFCurveNode& from) const
    {
        KFCurve* curve = to.FCurveGet();
        if (KFCurve* samples = from.FCurveGet(); curve && samples && (mIsMixed || curve->KeyGetCount() > 1)) {
            samples->SetColor(curve->GetColor());
            curve->CopyFrom(*samples);
            curve->KeyShrink();
        }
        for (int i = 0; i < std::min(to.GetCount(), from.GetCount()); ++i)
            CopySamples(*to.Get(i), *from.Get(i));
    }

    KFCurveNode& mNode;
    const KTimeWarpChain& mTimeWarpChain;
    /// Whether layers or quaternion interpolation can animate a channel whose own curve is constant.
    const bool mIsMixed;
    bool mMoves = false;
    bool mHasWarp = false;
    std::unique_ptr<KFCurveNode> mSamples;
};

/// Whether the node only groups channels that don't affect each other, so that each can be baked separately.
bool IsGroup(const KFCurveNode& node)
{
    return !node.LayerGet() && !node.FCurveGet() && node.GetCount() > 0 &&
           node.GetLayerType() == KFCURVENODE_LAYER_ADD;
}

/// Bakes the node, or each of its channels if it is a group. Returns false if a channel would need too many
/// keys.
bool Merge(KFCurveNode& node, const KTimeWarpChain& timeWarps)
{
    if (IsGroup(node)) {
        const KTimeWarpChain inner = timeWarps.Under(GetTimeWarp(node));
        bool all = true;
        for (int i = 0; i < node.GetCount(); ++i) all = Merge(*node.Get(i), inner) && all;
        if (all) node.TimeWarpSet(nullptr);
        return all;
    }
    KBaking baking(node, timeWarps);
    if (!baking.IsNeeded()) return true;
    if (!baking.Run()) return false;
    KFCURVE_ApplyRotationFilter(&node);
    if (KFCURVE_GetUseConstantKeyReducer()) KFCurveFilterConstantKeyReducer().Apply(node, true);
    return true;
}

/// Moves the animation of a node in time. If the node has a time warp, moves the keys of the warp instead of
/// the node's own keys.
class KShifting {
public:
    explicit KShifting(KTime shift) { mFilter.SetShift(shift); }

    void Apply(KFCurveNode& node)
    {
        if (KFCurveNode* timeWarp = node.TimeWarpGet()) {
            // Descendants can have the same time warp, and must keep it unchanged: shifting the warp of this
            // node already moves their animation. So shift a copy.
            KFCurveNode*& shifted = mShifted[timeWarp];
            if (!shifted) {
                shifted = timeWarp->Copy();
                Apply(*shifted);
            }
            node.TimeWarpSet(shifted);
            return;
        }
        if (KFCurve* curve = node.FCurveGet()) mFilter.Apply(*curve);
        for (int i = 0; i < node.GetCount(); ++i) Apply(*node.Get(i));
        if (KFCurveNode* layer = node.LayerGet()) Apply(*layer);
    }

private:
    KFCurveFilterTimeShiftAndScale mFilter;
    std::map<const KFCurveNode*, KFCurveNode*> mShifted;
};

void WidenToKeys(KFCurveNode& node, KTime& start, KTime& stop)
{
    if (KFCurveNode* timeWarp = node.TimeWarpGet()) return WidenToKeys(*timeWarp, start, stop);
    if (KFCurve* curve = node.FCurveGet(); curve && curve->KeyGetCount() > 0) {
        start = std::min(start, curve->KeyGetTime(0));
        stop = std::max(stop, curve->KeyGetTime(curve->KeyGetCount() - 1));
    }
    for (int i = 0; i < node.GetCount(); ++i) WidenToKeys(*node.Get(i), start, stop);
    if (KFCurveNode* layer = node.LayerGet()) WidenToKeys(*layer, start, stop);
}

}  // namespace

void MergeLayersAndTimeWarps(KFCurveNode& node, KFCurveNode* inheritedTimeWarp)
{
    const bool isWarped = inheritedTimeWarp && inheritedTimeWarp->GetValueCount() > 0;
    Merge(node, KTimeWarpChain().Under(isWarped ? inheritedTimeWarp : nullptr));
}

bool ApplyTakeOffset(KZemScene& scene, KZemTakeInfo& take)
{
    const bool isRelative = take.mImportOffsetType == KZemTakeInfo::eImportOffsetRelative;
    if (isRelative && take.mImportOffset == KTime(0)) return true;

    // List only takes with the imported name. Objects without such a take use their take "Default", which
    // must not be moved.
    const KString& name = take.mImportName;
    std::vector<KFCurveNode*> roots;
    ForMembersWithin(scene, [&](const KZemObject* member) {
        const auto* animated = KZemCheckedCast<KZemTakeNodeContainer>(member);
        if (!animated) return;
        if (const auto take = KZemTakeIndex::Find(*animated, name)) {
            if (*take) roots.push_back((*take)->GetKFCurveNode());
            return;
        }
        for (int i = 0; i < animated->GetTakeNodeCount(); ++i) {
            if (name == animated->GetTakeNodeName(i))
                roots.push_back(animated->GetTakeNode(i)->GetKFCurveNode());
        }
    });

    KTime shift = take.mImportOffset;
    if (!isRelative) {
        KTime start = KFCURVE_INFINITE_TIME, stop = KFCURVE_MINUS_INFINITE_TIME;
        for (KFCurveNode* root : roots) WidenToKeys(*root, start, stop);
        if (start > stop) return true;
        shift -= start;
    }
    if (shift == KTime(0)) return true;

    KShifting shifting(shift);
    for (KFCurveNode* root : roots) shifting.Apply(*root);
    take.mLocalTimeSpan = {take.mLocalTimeSpan.GetStart() + shift, take.mLocalTimeSpan.GetStop() + shift};
    return true;
}

}  // namespace zemsdk_vq_infra::native
