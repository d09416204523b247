#pragma once

#include <vector>

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;
class KZemScene;
class KZemTakeNodeContainer;

/// When the things of a scene move in its current take, for writers whose formats hold only keys or samples.
///
/// What goes on beyond its keys, such as a repetition, does so for as long as the take lasts, or any motion
/// in it. Where nobody has said how long that is, the timeline tells it. Under a time warp things move for as
/// long as that runs.
class KZemAnimationSpans {
public:
    /// Of no scene: motion ends with its keys.
    KZemAnimationSpans();
    explicit KZemAnimationSpans(const KZemScene& scene);

    /// Widens a span by the motion of an object, or of one channel; false without any.
    bool Widen(const KZemTakeNodeContainer& object, KTime& start, KTime& stop) const;
    bool Widen(const KFCurveNode& channel, KTime& start, KTime& stop) const;

    /// Whether some curve of a channel goes on beyond its keys.
    bool GoesOn(const KFCurveNode& channel) const;

private:
    void Widen(const KFCurve& curve, KTime& start, KTime& stop) const;

    KTime mStart, mStop;
};

/// Whether the curves of a channel don't say alone what it shows: it has layers, or a part of it runs under a
/// time warp.
bool KZemHasLayersOrWarp(const KFCurveNode& channel);

/// Lists the kinds of animation in a scene that neither Collada nor WXS files can contain, as messages name
/// them.
std::vector<const char*> KZemListUnwrittenAnimation(const KZemScene& scene);

}  // namespace zemsdk_vq_infra
