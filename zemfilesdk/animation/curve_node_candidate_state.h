#pragma once

#include <memory>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The candidates of a curve node, its first four channels and its layers, as
/// `KFCurveNode::GetCandidateState` takes them and `SetCandidateState` puts them back.
class ZEMSDK_API KFCurveNodeCandidateState {
public:
    static constexpr int kChannelCount = 4;

    KFCurveNodeCandidateState();
    ~KFCurveNodeCandidateState();
    KFCurveNodeCandidateState(const KFCurveNodeCandidateState&) = delete;
    KFCurveNodeCandidateState& operator=(const KFCurveNodeCandidateState&) = delete;

    /// The time of the candidate that the whole node holds.
    void SetCandidateTotalTime(KTime time) { mTotalTime = time; }
    /// The time of the candidate on the node's own curve.
    void SetCandidateSpecificTime(KTime time) { mSpecificTime = time; }

    /// Kept for callers; writes nothing.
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
