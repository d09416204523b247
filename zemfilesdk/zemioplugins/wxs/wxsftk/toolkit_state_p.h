#pragma once

#include <utility>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/errors.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/file_table.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/hierarchy.h"

namespace zemsdk_vq_infra::wxsftk {

/// What the toolkit remembers from call to call: errors, open files and the hierarchy.
///
/// Each reader and writer has a state of its own, so that they can run in several threads, and so that one
/// can begin in one thread and go on in another. Hosts that call the toolkit themselves share the state of
/// the process.
class KToolkitState {
public:
    struct KFileTable {
        filewxs** slots = nullptr;
        ubytewxs count = 0;  ///< One more than the highest slot ever filled.
        filewxs* current = nullptr;
        ubytewxs currentIndex = 0;
    };

    KToolkitState() = default;
    KToolkitState(const KToolkitState&) = delete;
    KToolkitState& operator=(const KToolkitState&) = delete;
    /// Files that are still open are the caller's to close.
    ~KToolkitState();

    /// The state that a `KToolkitUse` gave this thread, or else that of the process.
    static KToolkitState& Get();

    static constexpr size_t kRecordableErrors = 19;
    static constexpr size_t kOverflowError = kRecordableErrors + 1;

    bool isErrorPending = false;
    ErrorEntrywxs errors[kOverflowError + 1] = {};
    /// The error record of the reader at work, or null.
    KError* readerError = nullptr;
    KFileTable files;
    ulongwxs lastSerial = 0;
    hierentrywxs* firstEntry = nullptr;
    hierentrywxs** endOfEntries = &firstEntry;
};

/// While it lives, calls of the toolkit in this thread use the given state.
class KToolkitUse {
public:
    explicit KToolkitUse(KToolkitState& state) : mFormer(std::exchange(tState, &state)) {}
    KToolkitUse(const KToolkitUse&) = delete;
    KToolkitUse& operator=(const KToolkitUse&) = delete;
    ~KToolkitUse() { tState = mFormer; }

private:
    friend KToolkitState;

    static thread_local KToolkitState* tState;
    KToolkitState* const mFormer;
};

}  // namespace zemsdk_vq_infra::wxsftk
