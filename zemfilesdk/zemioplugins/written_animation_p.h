#pragma once

#include <vector>

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;
class KZemScene;
class KZemTakeNodeContainer;

/// Finds the time spans in which objects are animated in the current take of a scene. Writers use this class
/// for formats that contain only keys or samples, and no extrapolation.
///
/// An animation can continue beyond its keys, for example by repeating them. It is then cut off at the end of
/// the take or at the last key in the scene, whichever is later. If the length of the take depends only on
/// its keys, the animation can also continue until the end of the timeline. The same applies to the time
/// before the first key.
///
/// The time spans also include the keys of time warps.
class KZemAnimationSpans {
public:
    /// Creates an object that ignores extrapolation. Each time span then ends with the last key.
    KZemAnimationSpans();
    explicit KZemAnimationSpans(const KZemScene& scene);

    /// The `Widen` functions extend a time span so that it includes the animation of an object or a channel.
    /// They return false if there is no animation.
    bool Widen(const KZemTakeNodeContainer& object, KTime& start, KTime& stop) const;
    bool Widen(const KFCurveNode& channel, KTime& start, KTime& stop) const;

    /// Whether any curve of a channel continues beyond its own keys.
    bool GoesOn(const KFCurveNode& channel) const;

private:
    void Widen(const KFCurve& curve, KTime& start, KTime& stop) const;

    KTime mStart, mStop;
};

/// Whether a channel or one of its descendants has layers or a time warp. The values of the channel then
/// don't depend on its curves alone.
bool KZemHasLayersOrWarp(const KFCurveNode& channel);

/// Returns a description of each kind of animation in the scene that Collada and WXS files can't contain.
/// Writers use the descriptions in messages.
std::vector<const char*> KZemListUnwrittenAnimation(const KZemScene& scene);

}  // namespace zemsdk_vq_infra
