#pragma once

#include <cstdint>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Tells a callback how far long operations of the host's own code have come. Nothing in the library reports
/// here: imports and exports run without a word.
///
/// Operations nest, each on a scale of its own, and the callback hears only of whole steps of an operation's
/// granularity.
class ZEMSDK_API KZemProgressReporter {
public:
    enum Message : int32_t { eBeginOp, eProgress, eEndOp };
    /// A code of the caller's choice.
    using Operation = int32_t;
    using ProgressCallback = void (*)(Message message, Operation operation, double completeness,
                                      void* userData);

    /// Begins with the operation 0, of granularity 1, which never ends. The name isn't kept.
    explicit KZemProgressReporter(const char* name);

    /// Null for none. Operations that are still open when the reporter goes end without a call.
    void SetProgressCallback(ProgressCallback callback, void* userData);

    /// A completeness is rounded down to a multiple of the granularity, where that is above 0.
    void PushOperation(Operation operation, double granularity, double initialCompleteness);
    void SetOperationCompleteness(double completeness);
    /// False when nothing was pushed.
    bool PopCurrentOperation();

    void GetCurrentStatus(Operation& operation, double& completeness) const;

protected:
    /// With the status of the current operation.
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
