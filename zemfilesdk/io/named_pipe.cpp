#include "zemfilesdk/io/named_pipe.h"

#include <algorithm>
#include <deque>

#include "zemfilesdk/platform/pipe.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kClientTimeOut = 30'000;
constexpr size_t kReadAheadSize = 16 * 1024;

}  // namespace

struct KZemNamedPipe::KPrivate {
    /// Moves received bytes from the pipe to `mPendingInput`. Returns false if there are none. Closes the
    /// pipe if the other process has closed the connection.
    bool ReadAhead()
    {
        char block[kReadAheadSize];
        const ptrdiff_t count = mPipe.Receive(block, sizeof block);
        if (count == platform::Pipe::kBroken) mPipe.Close();
        if (count > 0) mPendingInput.insert(mPendingInput.end(), block, block + count);
        return count > 0;
    }

    platform::Pipe mPipe;
    /// Received bytes that `Read` hasn't returned yet. They stay available if the other process closes the
    /// connection.
    std::deque<char> mPendingInput;
};

KZemNamedPipe::KZemNamedPipe() : mPrivate(std::make_unique<KPrivate>()) {}

KZemNamedPipe::KZemNamedPipe(const char* name, CommMode mode) : KZemNamedPipe()
{
    Open(name, mode);
}

KZemNamedPipe::~KZemNamedPipe() = default;

bool KZemNamedPipe::Open(const char* name, CommMode mode)
{
    if (!name || !*name) return false;
    Close();
    platform::Pipe& pipe = mPrivate->mPipe;
    if (mode == eServer ? pipe.Serve(name, kClientTimeOut) : pipe.Connect(name)) {
        if (IsConnected()) return true;
        Close();
    }
    return false;
}

void KZemNamedPipe::Close()
{
    mPrivate->mPipe.Close();
    mPrivate->mPendingInput.clear();
}

bool KZemNamedPipe::IsValid() const
{
    return mPrivate->mPipe.IsOpen() || !mPrivate->mPendingInput.empty();
}

bool KZemNamedPipe::IsConnected() const
{
    return !mPrivate->mPendingInput.empty() || mPrivate->mPipe.IsConnected();
}

bool KZemNamedPipe::IsDataAvailable(int timeOut)
{
    KPrivate& state = *mPrivate;
    return !state.mPendingInput.empty() || (state.mPipe.Wait(false, timeOut) && state.ReadAhead());
}

int KZemNamedPipe::Read(void* buffer, int size)
{
    if (!buffer || size <= 0) return 0;
    auto& [pipe, pending] = *mPrivate;
    char* const bytes = static_cast<char*>(buffer);
    int done = static_cast<int>(std::min(pending.size(), static_cast<size_t>(size)));
    std::copy(pending.begin(), pending.begin() + done, bytes);
    pending.erase(pending.begin(), pending.begin() + done);

    while (done < size && pipe.Wait(false, kWaitForever)) {
        const ptrdiff_t count = pipe.Receive(bytes + done, static_cast<size_t>(size - done));
        if (count == platform::Pipe::kBroken) {
            pipe.Close();
            break;
        }
        done += static_cast<int>(count);
    }
    return done;
}

int KZemNamedPipe::Write(const void* buffer, int size)
{
    if (!buffer) return 0;
    KPrivate& state = *mPrivate;
    const char* const bytes = static_cast<const char*>(buffer);
    int done = 0;
    while (done < size && state.mPipe.Wait(true, kWaitForever)) {
        const ptrdiff_t count = state.mPipe.Send(bytes + done, static_cast<size_t>(size - done));
        if (count == platform::Pipe::kBroken) {
            // Keep the last bytes from the other process: they might explain why it has closed the
            // connection.
            while (state.ReadAhead()) continue;
            state.mPipe.Close();
            break;
        }
        // The other process might be writing too, and not read before it has finished. Receive its bytes, or
        // both processes would wait forever.
        if (count == 0) state.ReadAhead();
        done += static_cast<int>(count);
    }
    return done;
}

}  // namespace zemsdk_vq_infra
