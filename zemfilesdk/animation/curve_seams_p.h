#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

/// The slopes that a key should have after its neighbors have changed.
struct KFCurveKeySlopes {
    int mIndex;
    float mLeft;
    float mRight;
};

/// Sets the slopes of a key, and keeps all other slopes of the curve. Ignores a slope if the segment on its
/// side isn't cubic, because it would have no effect there.
///
/// The key keeps its tangent mode if this mode can represent the slopes. Otherwise it gets
/// `KFCURVE_TAN_USER_BREAK`, with a fixed slope on each side. This mostly happens to TCB keys: they can't
/// have every pair of slopes, and can't store the left slope of the next key. For the same reasons, the keys
/// before and after this key can get user tangents too.
void KFCurveRestoreSlopes(KFCurve& curve, const KFCurveKeySlopes& slopes);

/// Sets the tangent weights of the segment that starts at a key. `start` is the right side of this key, and
/// `end` the left side of the next key. Does nothing if the key isn't cubic.
///
/// TCB keys can't have weights. If `start` or `end` is weighted, a TCB key gets `KFCURVE_TAN_USER_BREAK`, and
/// the caller has to set its slopes afterwards.
void KFCurveSetWeights(KFCurveKey& key, const KFCurveTangeantInfo& start, const KFCurveTangeantInfo& end);

}  // namespace zemsdk_vq_infra
