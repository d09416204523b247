#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

/// The slopes that a key should have after its neighbors have changed.
struct KFCurveKeySlopes {
    int mIndex;
    float mLeft;
    float mRight;
};

/// Sets the slopes of a key, and keeps all other slopes of the curve. Ignores the slope on a side where the
/// segment isn't cubic, because it has no effect there.
///
/// Keys keep their tangent mode if it can represent the slopes. Otherwise they become user keys with broken
/// tangents. This mostly concerns TCB keys: they can't have every pair of slopes, and can't store the left
/// slope of the next key.
void KFCurveRestoreSlopes(KFCurve& curve, const KFCurveKeySlopes& slopes);

/// Sets the tangent weights of the segment that starts at a key: `start` is the right side of this key, and
/// `end` the left side of the next one. Does nothing if the key isn't cubic. If a side is weighted, a TCB key
/// becomes a user key with broken tangents. Set its slopes afterwards.
void KFCurveSetWeights(KFCurveKey& key, const KFCurveTangeantInfo& start, const KFCurveTangeantInfo& end);

}  // namespace zemsdk_vq_infra
