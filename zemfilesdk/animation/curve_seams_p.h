#pragma once

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

/// The slopes that a key is to have once it has other neighbours.
struct KFCurveKeySlopes {
    int mIndex;
    float mLeft;
    float mRight;
};

/// Gives a key its slopes, where cubic segments show them; every other slope of the curve stays.
///
/// Keys keep their tangent mode when that can hold the slopes. A TCB key can't hold every pair, nor any for
/// the key behind it: it then becomes a broken user key, and so may the TCB keys before it in turn.
void KFCurveRestoreSlopes(KFCurve& curve, const KFCurveKeySlopes& slopes);

/// Gives the segment that a cubic key starts the weights of two sides. For a weight, a TCB key becomes a
/// broken user key, whose slopes are then still to be set.
void KFCurveSetWeights(KFCurveKey& key, const KFCurveTangeantInfo& start, const KFCurveTangeantInfo& end);

}  // namespace zemsdk_vq_infra
