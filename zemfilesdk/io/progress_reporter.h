#pragma once

#include <cstdint>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Reports the progress of long operations in the host's own code to a callback. The library doesn't use this
/// class, so imports and exports don't report their progress.
///
/// Operations can be nested, and each has its own completeness. The callback is called when an operation
/// starts or ends, and when its completeness reaches another multiple of its granularity.
class ZEMSDK_API KZemProgressReporter {
public:
    enum Message : int32_t { eBeginOp, eProgress, eEndOp };
    /// Identifies an operation. Callers choose the number.
    using Operation = int32_t;
    using ProgressCallback = void (*)(Message message, Operation operation, double completeness,
                                      void* userData);

    /// Starts operation 0, which has a granularity of 1 and never ends. Ignores `name`.
    explicit KZemProgressReporter(const char* name);

    /// Sets the callback, or removes it if `callback` is null. The destructor doesn't call it for operations
    /// that haven't ended.
    void SetProgressCallback(ProgressCallback callback, void* userData);

    /// Starts an operation within the current one. The completeness of the new operation is always rounded
    /// down to a multiple of `granularity`, unless `granularity` is 0 or negative.
    void PushOperation(Operation operation, double granularity, double initialCompleteness);
    void SetOperationCompleteness(double completeness);
    /// Ends the current operation. Returns false if only operation 0 is left.
    bool PopCurrentOperation();

    void GetCurrentStatus(Operation& operation, double& completeness) const;

protected:
    /// Calls the callback with the status of the current operation.
    void CallProgressCallback(Message message) const;

private:
    struct KRecord {
        Operation mOperation;
        double mCompleteness;
        double mGranularity;
    };

    std::vector<KRecord> mStack;
    ProgressCallback mCallback = nullptr;
    void* mUserData = nullptr;
};

}  // namespace zemsdk_vq_infra
