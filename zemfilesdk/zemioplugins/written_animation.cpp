#include "zemfilesdk/zemioplugins/written_animation_p.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/animation/curve_p.h"
#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/scene/animated_objects_p.h"
#include "zemfilesdk/scene/global_time_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/scene/take_spans_p.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra {

namespace {

/// If a take or a timeline is longer than this, its length is ignored. Otherwise damaged files could cause
/// millions of samples.
constexpr KTime kMaxTakeDuration(3 * KTime::kHourTicks);
/// The timeline of a new scene. It is ignored, because it says nothing about the length of the animation.
const KTimeSpan kUnsetTimeline(KTime(0), KTime(KTime::kSecondTicks));

/// Calls `visit` for each curve with keys in a channel, including its children, layers and time warps. Skips
/// the time warps of channels without keys.
template <class Visit>
void VisitAnimation(const KFCurveNode& node, const Visit& visit)
{
    if (const KFCurve* curve = node.FCurveGet(); curve && curve->KeyGetCount() > 0) visit(*curve);
    const KFCurveNode* warp = node.TimeWarpGet();
    if (warp && node.KeyGetCount(true) > 0) VisitAnimation(*warp, visit);
    for (int i = 0, count = node.GetCount(); i < count; ++i) VisitAnimation(*node.Get(i), visit);
    if (const KFCurveNode* layer = node.LayerGet()) VisitAnimation(*layer, visit);
}

/// Returns how long the extrapolation of a curve lasts, before its first key or after its last key. `mode`
/// and `count` are the extrapolation settings for this side.
KTime GetRest(const KFCurve& curve, uint32_t mode, uint32_t count)
{
    if (mode < KFCURVE_EXTRAP_REPETITION || mode > KFCURVE_EXTRAP_KEEP_SLOPE) return KTime(0);
    const KTime first = curve.KeyGetTime(0), last = curve.KeyGetTime(curve.KeyGetCount() - 1);
    int64_t rest;
    return KMultiplyOverflows(KFCurveGetTicks(first, last), count, rest) ? KFCURVE_INFINITE_TIME
                                                                         : KTime(rest);
}

/// Whether the current take animates any object of this class. A curve with a single key isn't an animation.
template <class Object>
bool HasAnimated(const KZemScene& scene)
{
    const auto objects = KZemListSources<Object>(scene);
    return std::any_of(objects.begin(), objects.end(), [](const Object* object) {
        bool moves = false;
        if (const KZemTakeNode* take = object->GetCurrentTakeNode()) {
            VisitAnimation(*take->GetKFCurveNode(),
                           [&moves](const KFCurve& curve) { moves |= curve.KeyGetCount() > 1; });
        }
        return moves;
    });
}

/// Returns the child of `parent` with the same name as `model`, or null if there is none. For speed, it first
/// tries the child at `index`, the index of `model`.
const KFCurveNode* FindCounterpart(const KFCurveNode* parent, const KFCurveNode& model, int index)
{
    if (!parent) return nullptr;
    const KFCurveNode* likely = index < parent->GetCount() ? parent->Get(index) : nullptr;
    if (likely && std::strcmp(likely->GetName(), model.GetName()) == 0) return likely;
    const int found = parent->Find(model.GetName());
    return found >= 0 ? parent->Get(found) : nullptr;
}

/// Whether a channel has animated curves that differ from those in the current take. `current` is the same
/// channel in the current take, or null if this take doesn't have the channel.
bool DiffersFromCurrent(const KFCurveNode& channel, const KFCurveNode* current)
{
    const KFCurve* curve = channel.FCurveGet();
    const KFCurve* currentCurve = current ? current->FCurveGet() : nullptr;
    if (curve && KFCurveIsAnimated(*curve) && !(currentCurve && KFCurveHasSameKeys(*curve, *currentCurve)))
        return true;
    for (int i = 0, count = channel.GetCount(); i < count; ++i) {
        const KFCurveNode& child = *channel.Get(i);
        if (DiffersFromCurrent(child, FindCounterpart(current, child, i))) return true;
    }
    const KFCurveNode* layer = channel.LayerGet();
    return layer && DiffersFromCurrent(*layer, current ? current->LayerGet() : nullptr);
}

/// Whether any take has animation that the current take lacks. Takes with the same animation don't count,
/// because new takes start as copies of "Default".
bool HasOtherTakes(const KZemScene& scene)
{
    bool hasOthers = false;
    KZemVisitAnimated(scene, [&hasOthers](const KZemTakeNodeContainer& object, bool) {
        const KZemTakeNode* current = object.GetCurrentTakeNode();
        for (int i = 0, count = object.GetTakeNodeCount(); i < count && !hasOthers; ++i) {
            const KZemTakeNode* take = object.GetTakeNode(i);
            hasOthers = take != current && DiffersFromCurrent(*take->GetKFCurveNode(),
                                                              current ? current->GetKFCurveNode() : nullptr);
        }
    });
    return hasOthers;
}

}  // namespace

KZemAnimationSpans::KZemAnimationSpans() : mStart(KFCURVE_INFINITE_TIME), mStop(KFCURVE_MINUS_INFINITE_TIME)
{
}

KZemAnimationSpans::KZemAnimationSpans(const KZemScene& scene) : KZemAnimationSpans()
{
    KTime start = mStart, stop = mStop;
    for (KZemNodeWalk walk(scene.GetRootNode()); KZemNode* node = walk.Next();) {
        Widen(*node, start, stop);
        if (const KZemNodeAttribute* attribute = node->GetNodeAttribute()) Widen(*attribute, start, stop);
    }
    const auto join = [&](const KTimeSpan& span) {
        if (KFCurveGetTicks(span.GetStart(), span.GetStop()) > uint64_t(kMaxTakeDuration.Get())) return;
        start = std::min(start, span.GetStart());
        stop = std::max(stop, span.GetStop());
    };

    // Use the time span that the take would get if the scene were saved now. `Update` extends it if keys have
    // been added.
    const KZemTakeInfo* take = scene.GetTakeInfo(scene.GetCurrentTakeName());
    if (take && take->mLocalTimeSpan.GetStart() < take->mLocalTimeSpan.GetStop()) {
        KZemTakeInfo saved(*take);
        KZemTakeSpans(scene).Update(saved);
        join(saved.mLocalTimeSpan);
    } else {
        KZemVisitAnimated(scene,
                          [&](const KZemTakeNodeContainer& object, bool) { Widen(object, start, stop); });
    }
    if (!take || !KZemTakeSpans::IsDescribed(*take)) {
        KTimeSpan timeline;
        scene.GetGlobalTimeSettings().GetTimelineDefautTimeSpan(timeline);
        if (timeline != kUnsetTimeline && timeline.GetStart() < timeline.GetStop()) join(timeline);
    }
    mStart = start;
    mStop = stop;
}

bool KZemAnimationSpans::Widen(const KZemTakeNodeContainer& object, KTime& start, KTime& stop) const
{
    const KZemTakeNode* take = object.GetCurrentTakeNode();
    return take && Widen(*take->GetKFCurveNode(), start, stop);
}

bool KZemAnimationSpans::Widen(const KFCurveNode& channel, KTime& start, KTime& stop) const
{
    bool hasKeys = false;
    VisitAnimation(channel, [&](const KFCurve& curve) {
        hasKeys = true;
        Widen(curve, start, stop);
    });
    return hasKeys;
}

void KZemAnimationSpans::Widen(const KFCurve& curve, KTime& start, KTime& stop) const
{
    const KTime first = curve.KeyGetTime(0), last = curve.KeyGetTime(curve.KeyGetCount() - 1);
    const KTime before = GetRest(curve, curve.GetPreExtrapolation(), curve.GetPreExtrapolationCount());
    const KTime after = GetRest(curve, curve.GetPostExtrapolation(), curve.GetPostExtrapolationCount());
    start = std::min({start, first, std::max(mStart, KFCurveMoveTime(first, KTime(0) - before))});
    stop = std::max({stop, last, std::min(mStop, KFCurveMoveTime(last, after))});
}

bool KZemAnimationSpans::GoesOn(const KFCurveNode& channel) const
{
    bool goesOn = false;
    VisitAnimation(channel, [&](const KFCurve& curve) {
        KTime start = curve.KeyGetTime(0), stop = curve.KeyGetTime(curve.KeyGetCount() - 1);
        const KTime first = start, last = stop;
        Widen(curve, start, stop);
        goesOn |= start < first || stop > last;
    });
    return goesOn;
}

bool KZemHasLayersOrWarp(const KFCurveNode& channel)
{
    if (channel.LayerGet() || channel.TimeWarpGet()) return true;
    for (int i = 0, count = channel.GetCount(); i < count; ++i) {
        if (KZemHasLayersOrWarp(*channel.Get(i))) return true;
    }
    return false;
}

std::vector<const char*> KZemListUnwrittenAnimation(const KZemScene& scene)
{
    std::vector<const char*> kinds;
    if (HasOtherTakes(scene)) kinds.push_back("take other than the current one");
    if (!KZemListSources<KZemAnimStack>(scene).empty()) kinds.push_back("animation stack");
    if (HasAnimated<KZemSurfaceMaterial>(scene))
        kinds.push_back("animated color or transparency of a material");
    if (HasAnimated<KZemTexture>(scene)) kinds.push_back("animated texture");
    return kinds;
}

}  // namespace zemsdk_vq_infra
