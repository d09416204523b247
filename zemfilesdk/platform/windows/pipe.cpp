#include "zemfilesdk/platform/pipe.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "zemfilesdk/platform/deadline_p.h"
#include "zemfilesdk/platform/pipe_p.h"
#include "zemfilesdk/platform/windows/access_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

#include <aclapi.h>
#include <sddl.h>

namespace zemsdk_vq_infra::platform {

namespace {

constexpr wchar_t kFolder[] = L"\\\\.\\pipe\\";
/// The length of the longest path that Windows accepts for a pipe.
constexpr size_t kMaxPath = 256;
/// How many bytes the pipe stores in each direction while nobody reads.
constexpr DWORD kPipeSize = 4096;
/// How long other programs that call `WaitNamedPipe` wait by default.
constexpr DWORD kMillisecondsToWait = 300'000;

std::wstring GetPath(const std::string& name)
{
    const std::wstring path = kFolder + ToWide(name);
    // Windows resolves ".." in a name, which could then lead to a file instead of a pipe.
    wchar_t full[kMaxPath + 1];
    const size_t length = GetFullPathNameW(path.c_str(), std::size(full), full, nullptr);
    const std::wstring_view folder = kFolder;
    const bool isPossible = path.size() <= kMaxPath && length > folder.size() && length <= kMaxPath &&
                            std::wstring_view(full, folder.size()) == folder;
    return isPossible ? path : kFolder + ToWide(GetShortPipeName(name));
}

/// Whether a pipe belongs to this user. Another user could have created a pipe with this name to get the
/// messages. If a process has administrator rights, its pipes can belong to the group of the administrators.
bool IsTrusted(const Handle& pipe)
{
    PSID owner = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    if (GetSecurityInfo(pipe.Get(), SE_KERNEL_OBJECT, OWNER_SECURITY_INFORMATION, &owner, nullptr, nullptr,
                        nullptr, &descriptor) != ERROR_SUCCESS) {
        return false;
    }
    bool isTrusted = IsWellKnownSid(owner, WinBuiltinAdministratorsSid);
    wchar_t* id = nullptr;
    if (!isTrusted && ConvertSidToStringSidW(owner, &id)) isTrusted = ToUtf8(id) == GetUserId();
    LocalFree(id);
    LocalFree(descriptor);
    return isTrusted;
}

/// A read or write operation that runs in the background, and its bytes.
struct Operation {
    static constexpr DWORD kMaxSize = 16 * 1024;

    Operation() { request.hEvent = event.Get(); }

    /// Finishes the operation if it isn't running anymore, and sets `count` to the number of transferred
    /// bytes. Returns an error code of `GetLastError`, which is `ERROR_IO_INCOMPLETE` if the operation is
    /// still running.
    DWORD Finish(const Handle& pipe)
    {
        const DWORD error = GetOverlappedResult(pipe.Get(), &request, &count, FALSE) ? 0 : GetLastError();
        isStarted = error == ERROR_IO_INCOMPLETE;
        return error;
    }

    /// Ends the operation before its memory is released.
    void Cancel(const Handle& pipe)
    {
        if (!isStarted) return;
        CancelIoEx(pipe.Get(), &request);
        GetOverlappedResult(pipe.Get(), &request, &count, TRUE);
        isStarted = false;
    }

    /// Signalled when the operation has ended.
    const Handle event{CreateEventW(nullptr, TRUE, FALSE, nullptr)};
    OVERLAPPED request{};
    bool isStarted = false;
    DWORD count = 0;
    char bytes[kMaxSize];
};

}  // namespace

struct Pipe::State {
    ~State() { Close(); }

    /// Waits until a client has connected to the new pipe.
    bool WaitForClient(int timeOut)
    {
        // Nothing is being read yet, so use the event and the record of that operation.
        OVERLAPPED& request = reading.request;
        const DWORD error = ConnectNamedPipe(pipe.Get(), &request) ? ERROR_PIPE_CONNECTED : GetLastError();
        // ERROR_NO_DATA means that a client has connected and closed the pipe. Its bytes can still be read.
        if (error != ERROR_IO_PENDING) return error == ERROR_PIPE_CONNECTED || error == ERROR_NO_DATA;
        const auto rest = static_cast<DWORD>(Deadline(timeOut).GetRest());
        if (WaitForSingleObject(request.hEvent, rest) != WAIT_OBJECT_0) CancelIoEx(pipe.Get(), &request);
        // The client could have connected just before the cancellation.
        return GetOverlappedResult(pipe.Get(), &request, &reading.count, TRUE);
    }

    /// Whether there are received bytes, or the connection is broken. Otherwise, `reading` is running.
    bool HasInput()
    {
        while (taken == received && !isBroken) {
            if (!reading.isStarted) {
                const bool isDone =
                    ReadFile(pipe.Get(), reading.bytes, Operation::kMaxSize, nullptr, &reading.request);
                if (!isDone && GetLastError() != ERROR_IO_PENDING) {
                    isBroken = true;
                    break;
                }
            }
            const DWORD error = reading.Finish(pipe);
            if (error == ERROR_IO_INCOMPLETE) return false;
            taken = 0;
            received = error == 0 ? reading.count : 0;
            // Windows aborts an operation if the thread that has started it ends.
            isBroken = error != 0 && error != ERROR_OPERATION_ABORTED;
        }
        return true;
    }

    bool CanSend() const { return !writing.isStarted || HasOverlappedIoCompleted(&writing.request); }

    void Close()
    {
        reading.Cancel(pipe);
        writing.Cancel(pipe);
        pipe.Reset(nullptr);
        taken = received = 0;
        isBroken = false;
    }

    Handle pipe;
    Operation reading;
    Operation writing;
    /// The bytes in `reading` from `taken` to `received` haven't been returned by `Receive` yet.
    size_t taken = 0;
    size_t received = 0;
    bool isBroken = false;
};

Pipe::Pipe() : mState(std::make_unique<State>()) {}

Pipe::~Pipe() = default;

bool Pipe::Serve(const std::string& name, int timeOut)
{
    Close();
    const PrivateAccess access;
    mState->pipe.Reset(
        CreateNamedPipeW(GetPath(name).c_str(), PIPE_ACCESS_DUPLEX | FILE_FLAG_OVERLAPPED,
                         PIPE_TYPE_BYTE | PIPE_READMODE_BYTE | PIPE_WAIT | PIPE_REJECT_REMOTE_CLIENTS,
                         PIPE_UNLIMITED_INSTANCES, kPipeSize, kPipeSize, kMillisecondsToWait, access.Get()));
    // If there is already a pipe with this name, the new one has the owner and the access rights of that
    // pipe.
    if (IsOpen() && IsTrusted(mState->pipe) && mState->WaitForClient(timeOut)) return true;
    Close();
    return false;
}

bool Pipe::Connect(const std::string& name)
{
    Close();
    // With SECURITY_IDENTIFICATION, the server can find out the user, but can't act in the user's name.
    constexpr DWORD kFlags = FILE_FLAG_OVERLAPPED | SECURITY_SQOS_PRESENT | SECURITY_IDENTIFICATION;
    mState->pipe.Reset(CreateFileW(GetPath(name).c_str(), GENERIC_READ | GENERIC_WRITE, 0, nullptr,
                                   OPEN_EXISTING, kFlags, nullptr));
    if (IsOpen() && IsTrusted(mState->pipe)) return true;
    Close();
    return false;
}

void Pipe::Close()
{
    mState->Close();
}

bool Pipe::IsOpen() const
{
    return mState->pipe.IsOpen();
}

bool Pipe::IsConnected() const
{
    // `HasInput` starts to read. This fails if the other process has closed the connection.
    return IsOpen() && !(mState->HasInput() && mState->isBroken);
}

bool Pipe::Wait(bool orSend, int timeOut) const
{
    const Deadline deadline(timeOut);
    const HANDLE events[] = {mState->reading.event.Get(), mState->writing.event.Get()};
    const DWORD count = orSend ? 2 : 1;
    while (IsOpen()) {
        if (mState->HasInput() || (orSend && mState->CanSend())) return true;
        const auto rest = static_cast<DWORD>(deadline.GetRest());
        if (WaitForMultipleObjects(count, events, FALSE, rest) >= WAIT_OBJECT_0 + count) return false;
    }
    return false;
}

ptrdiff_t Pipe::Receive(void* buffer, size_t size)
{
    State& state = *mState;
    if (size == 0) return 0;
    if (!IsOpen()) return kBroken;
    if (!state.HasInput()) return 0;
    if (state.isBroken) return kBroken;
    const size_t count = std::min(size, state.received - state.taken);
    std::memcpy(buffer, state.reading.bytes + state.taken, count);
    state.taken += count;
    return static_cast<ptrdiff_t>(count);
}

ptrdiff_t Pipe::Send(const void* buffer, size_t size)
{
    if (!IsOpen()) return kBroken;
    // Bytes count as sent when the pipe contains them, so they arrive even if this process ends immediately.
    // Until then, the caller repeats the call.
    Operation& writing = mState->writing;
    if (!writing.isStarted) {
        const DWORD count = static_cast<DWORD>(std::min<size_t>(size, Operation::kMaxSize));
        std::memcpy(writing.bytes, buffer, count);
        const bool isDone = WriteFile(mState->pipe.Get(), writing.bytes, count, nullptr, &writing.request);
        if (!isDone && GetLastError() != ERROR_IO_PENDING) return kBroken;
    }
    const DWORD error = writing.Finish(mState->pipe);
    if (error == ERROR_IO_INCOMPLETE) return 0;
    return error == 0 ? static_cast<ptrdiff_t>(writing.count) : kBroken;
}

}  // namespace zemsdk_vq_infra::platform
