#pragma once

#include <atomic>
#include <vector>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"

namespace zemsdk_vq_infra::wxsftk {

class KLongNames;

/// The data that the toolkit keeps between calls: errors, open files and the list of nodes.
///
/// Each reader and writer of WXS files has its own state. So several of them can run in parallel, and each
/// can continue in another thread. Hosts that call the toolkit directly use a single global state, which
/// also receives the errors of all readers and writers.
class KToolkitState {
public:
    struct KFileTable {
        filewxs** slots = nullptr;
        ubytewxs count = 0;  ///< The number of slots that have been used so far. Some can be empty again.
        filewxs* current = nullptr;
        ubytewxs currentIndex = 0;
    };

    KToolkitState();
    KToolkitState(const KToolkitState&) = delete;
    KToolkitState& operator=(const KToolkitState&) = delete;
    /// Doesn't close the files in the table, so close them first.
    ~KToolkitState();

    /// Returns the state that a `KToolkitUse` has set for this thread, or the global state if there is no
    /// `KToolkitUse`. If there is only one `KToolkitUse`, its state can also be returned in other threads
    /// (see `gSingleState`).
    static KToolkitState& Get()
    {
        KToolkitState* single = gSingleState.load(std::memory_order_relaxed);
        return single ? *single : GetOfThread();
    }
    /// Returns the global state.
    static KToolkitState& OfProcess();
    /// Returns all existing states. Hold `gSharedStateMutex` while you use them.
    static const std::vector<KToolkitState*>& GetAll();

    static constexpr size_t kRecordableErrors = 19;
    static constexpr size_t kOverflowError = kRecordableErrors + 1;

    /// Points to the flag that is true while an error is pending. In the global state, this flag is the
    /// variable `ftkerrwxs`.
    bool* errorFlag = &isErrorPending;
    ErrorEntrywxs errors[kOverflowError + 1] = {};
    /// The error record of the running import, or null.
    KError* readerError = nullptr;
    /// Provides placeholders for names that are too long for the toolkit's records. If this pointer is null,
    /// such names are read errors.
    KLongNames* longNames = nullptr;
    KFileTable files;
    ulongwxs lastSerial = 0;
    hierentrywxs* firstEntry = nullptr;
    hierentrywxs** endOfEntries = &firstEntry;

private:
    friend class KToolkitUse;

    static KToolkitState& GetOfThread();

    /// The state that `Get` returns in every thread. It is null from the creation of a second `KToolkitUse`
    /// until all `KToolkitUse` objects are destroyed. While it is null, `Get` reads the state of each thread
    /// from a `thread_local` variable, which is slower.
    static std::atomic<KToolkitState*> gSingleState;

    bool isErrorPending = false;
};

/// Makes the toolkit use `state` in the current thread, until the `KToolkitUse` is destroyed.
class KToolkitUse {
public:
    explicit KToolkitUse(KToolkitState& state);
    KToolkitUse(const KToolkitUse&) = delete;
    KToolkitUse& operator=(const KToolkitUse&) = delete;
    ~KToolkitUse();

private:
    friend KToolkitState;

    static thread_local KToolkitState* tState;
    static int gCount;
    KToolkitState* const mPrevious;
};

}  // namespace zemsdk_vq_infra::wxsftk

/// In the library's sources, `ftkerrwxs` means the error flag of the current state. To get this definition,
/// include this header or `memory_p.h`. In hosts, `ftkerrwxs` is a variable: the error flag of the global
/// state.
#define ftkerrwxs (*::zemsdk_vq_infra::wxsftk::KToolkitState::Get().errorFlag)
