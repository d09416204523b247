/*
 * Defines a snapshot object whose constructor and destructor are defaulted and whose dump outputs
 * nothing.
 */
#include "zemfilesdk/animation/curve_node_candidate_state.h"

namespace zemsdk_vq_infra {

KFCurveNodeCandidateState::KFCurveNodeCandidateState() = default;

KFCurveNodeCandidateState::~KFCurveNodeCandidateState() = default;

void KFCurveNodeCandidateState::Dump(int) const {}

}  // namespace zemsdk_vq_infra
