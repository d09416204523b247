#include "zemfilesdk/io/progress_reporter.h"

#include <cmath>

namespace zemsdk_vq_infra {

namespace {

/// Allows for rounding errors: with doubles, 0.3 / 0.1 is slightly less than 3.
constexpr double kStepTolerance = 1e-9;

double Quantize(double completeness, double granularity)
{
    if (!(granularity > 0)) return completeness;
    const double steps = completeness / granularity;
    const double nearest = std::round(steps);
    return (std::abs(steps - nearest) <= kStepTolerance ? nearest : std::floor(steps)) * granularity;
}

}  // namespace

KZemProgressReporter::KZemProgressReporter(const char*) : mStack{{0, 0.0, 1.0}} {}

void KZemProgressReporter::SetProgressCallback(ProgressCallback callback, void* userData)
{
    mCallback = callback;
    mUserData = userData;
}

void KZemProgressReporter::PushOperation(Operation operation, double granularity, double initialCompleteness)
{
    mStack.push_back({operation, Quantize(initialCompleteness, granularity), granularity});
    CallProgressCallback(eBeginOp);
}

void KZemProgressReporter::SetOperationCompleteness(double completeness)
{
    KRecord& current = mStack.back();
    const double quantized = Quantize(completeness, current.mGranularity);
    if (quantized == current.mCompleteness) return;
    current.mCompleteness = quantized;
    CallProgressCallback(eProgress);
}

bool KZemProgressReporter::PopCurrentOperation()
{
    if (mStack.size() == 1) return false;
    CallProgressCallback(eEndOp);
    if (mStack.size() > 1) mStack.pop_back();  // The callback might have ended the operation.
    return true;
}

void KZemProgressReporter::GetCurrentStatus(Operation& operation, double& completeness) const
{
    operation = mStack.back().mOperation;
    completeness = mStack.back().mCompleteness;
}

void KZemProgressReporter::CallProgressCallback(Message message) const
{
    if (mCallback) mCallback(message, mStack.back().mOperation, mStack.back().mCompleteness, mUserData);
}

}  // namespace zemsdk_vq_infra
