#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;

// Few keys that are true to merged layers, in place of one for every sample. Both functions take two trees of
// the same shape.

/// Gives the curves of the destination a constant key wherever a layer of the source, whose keys are all
/// constant, has one between two times. Where one key can't show the layers both at its time and behind it, a
/// second one follows, 1/120 second later or halfway to the next key.
ZEMSDK_API void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start,
                                           KTime stop);

/// Cuts the time between each two keys into parts, and adds a key where one ends and the curve is further
/// from the reference than the tolerance; then the same within those parts, down to 1/120 second.
///
/// With `breakTangents` the new keys are treated as by `KFCURVE_BreakTangents`, with `step` and
/// `breakTolerance`. With `syncChannels` the other channels of a node get keys at the same times; for a node
/// that has a curve itself, those are the curves of the two lists, which may be null.
ZEMSDK_API void KFCURVE_IncreaseFidelity(KFCurveNode* node, KFCurveNode* reference, double tolerance,
                                         int subdivisions, bool breakTangents, KTime step,
                                         double breakTolerance, bool syncChannels = false,
                                         KArrayTemplate<KFCurve*>* otherCurves = nullptr,
                                         KArrayTemplate<KFCurve*>* otherReferences = nullptr);

}  // namespace zemsdk_vq_infra
