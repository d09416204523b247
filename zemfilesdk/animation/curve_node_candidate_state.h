#pragma once

#include <memory>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Stores the candidates of a curve node, so that you can restore them later. Candidates are values that are
/// shown, but aren't keys yet.
///
/// The object also stores the candidates of the first four channels and of all layers.
/// `KFCurveNode::GetCandidateState` fills the object, and `KFCurveNode::SetCandidateState` restores the
/// candidates from it.
class ZEMSDK_API KFCurveNodeCandidateState {
public:
    static constexpr int kChannelCount = 4;

    KFCurveNodeCandidateState();
    ~KFCurveNodeCandidateState();
    KFCurveNodeCandidateState(const KFCurveNodeCandidateState&) = delete;
    KFCurveNodeCandidateState& operator=(const KFCurveNodeCandidateState&) = delete;

    /// Sets the time of the total candidate. This candidate contains the values that are shown for the node
    /// with all its layers combined, but that aren't keys yet.
    void SetCandidateTotalTime(KTime time) { mTotalTime = time; }
    /// Sets the time of the specific candidate. This candidate contains only the value of the node's own
    /// curve.
    void SetCandidateSpecificTime(KTime time) { mSpecificTime = time; }

    /// Does nothing. Exists only for compatibility.
    void Dump(int depth = 0) const;

private:
    friend class KFCurveNode;

    int mSpecificMethod = 0;
    int mTotalMethod = 0;
    double mTotalValue[4] = {};
    KTime mTotalTime;
    bool mTotalIsSet = false;

    double mSpecificValue = 0.0;
    double mCurveValue = 0.0;
    KTime mSpecificTime;
    bool mSpecificIsSet = false;

    std::unique_ptr<KFCurveNodeCandidateState> mChannels[kChannelCount];
    std::unique_ptr<KFCurveNodeCandidateState> mLayer;
    int mLayerId = 0;
};

}  // namespace zemsdk_vq_infra
