#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFCurve;
class KFCurveNode;

// Functions for merging layers into curves with few keys, instead of one key for every sample. The two nodes
// that you pass must have the same tree of channels.

/// Merges the layers of `source` between `start` and `stop` into the curves of `destination`. All keys of the
/// layers must have constant interpolation.
///
/// Adds a constant key to every curve at each time at which a layer has a key. If a single key can't
/// represent the layers both at this time and after it, adds a second key 1/120 second later, or halfway to
/// the next key if that is earlier.
ZEMSDK_API void KFCURVE_ConstantCurveMerge(KFCurveNode* destination, KFCurveNode* source, KTime start,
                                           KTime stop);

/// Adds keys to `node` where its curves differ from those of `reference` by more than `tolerance`.
///
/// Divides the time between two keys into `subdivisions` parts, and compares the curves at the end of each
/// part. If a key is added there, the part is divided again, until the new parts would last 1/120 second or
/// less. If `subdivisions` is less than 2, nothing is changed.
///
/// If `breakTangents` is true, new keys can get different slopes on both sides, to match corners of
/// `reference`. The slopes are calculated as in `KFCURVE_BreakTangents`, with `step` and `breakTolerance`.
///
/// If `syncChannels` is true, a new key in one channel of the node also adds keys to the other channels at
/// this time. If the node itself has a curve, these other channels are the curves in `otherCurves`, and their
/// new keys get the values of the curves in `otherReferences`. Both arrays can be null.
ZEMSDK_API void KFCURVE_IncreaseFidelity(KFCurveNode* node, KFCurveNode* reference, double tolerance,
                                         int subdivisions, bool breakTangents, KTime step,
                                         double breakTolerance, bool syncChannels = false,
                                         KArrayTemplate<KFCurve*>* otherCurves = nullptr,
                                         KArrayTemplate<KFCurve*>* otherReferences = nullptr);

}  // namespace zemsdk_vq_infra
