#pragma once

#include <memory>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A copy of the candidates of a curve node, its first four channels and its layers.
/// `KFCurveNode::GetCandidateState` fills the copy, and `KFCurveNode::SetCandidateState` restores the
/// candidates.
class ZEMSDK_API KFCurveNodeCandidateState {
public:
    static constexpr int kChannelCount = 4;

    KFCurveNodeCandidateState();
    ~KFCurveNodeCandidateState();
    KFCurveNodeCandidateState(const KFCurveNodeCandidateState&) = delete;
    KFCurveNodeCandidateState& operator=(const KFCurveNodeCandidateState&) = delete;

    /// Sets the time of the total candidate, which is for the node with all its layers combined.
    void SetCandidateTotalTime(KTime time) { mTotalTime = time; }
    /// Sets the time of the candidate of the node's own curve.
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
