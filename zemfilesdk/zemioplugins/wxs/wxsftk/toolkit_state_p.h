#pragma once

#include <atomic>
#include <vector>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the toolkit remembers from call to call: errors, open files and the hierarchy.
///
/// Each reader and writer has a state of its own, so that they can run in several threads, and so that one
/// can begin in one thread and go on in another. Hosts that call the toolkit themselves share the state of
/// the process, which also gets the errors of all readers and writers.
class KToolkitState {
public:
    struct KFileTable {
        filewxs** slots = nullptr;
        ubytewxs count = 0;  ///< One more than the highest slot ever filled.
        filewxs* current = nullptr;
        ubytewxs currentIndex = 0;
    };

    KToolkitState();
    KToolkitState(const KToolkitState&) = delete;
    KToolkitState& operator=(const KToolkitState&) = delete;
    /// Files that are still open are the caller's to close.
    ~KToolkitState();

    /// The state that a `KToolkitUse` gave this thread, or else that of the process.
    static KToolkitState& Get()
    {
        KToolkitState* only = gOnly.load(std::memory_order_relaxed);
        return only ? *only : GetOfThread();
    }
    static KToolkitState& OfProcess();
    /// Returns all existing states. Hold `gSharedStateMutex` while you use them.
    static const std::vector<KToolkitState*>& GetAll();

    static constexpr size_t kRecordableErrors = 19;
    static constexpr size_t kOverflowError = kRecordableErrors + 1;

    /// Whether an error is pending. For the state of the process, this is the variable `ftkerrwxs`.
    bool* errorFlag = &isErrorPending;
    ErrorEntrywxs errors[kOverflowError + 1] = {};
    /// The error record of the reader at work, or null.
    KError* readerError = nullptr;
    KFileTable files;
    ulongwxs lastSerial = 0;
    hierentrywxs* firstEntry = nullptr;
    hierentrywxs** endOfEntries = &firstEntry;

private:
    friend class KToolkitUse;

    static KToolkitState& GetOfThread();

    /// The state in use, or null if several readers and writers are at work. Saves the slow access to a
    /// `thread_local` variable for each value in a file.
    static std::atomic<KToolkitState*> gOnly;

    bool isErrorPending = false;
};

/// While it lives, calls of the toolkit in this thread use the given state.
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

/// Sources of the library include this header or memory_p.h, so that they test the flag of the state in use.
/// Hosts test the variable with this name, which is the flag of the process.
#define ftkerrwxs (*::zemsdk_vq_infra::wxsftk::KToolkitState::Get().errorFlag)
