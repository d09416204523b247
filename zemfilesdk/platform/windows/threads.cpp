#include "zemfilesdk/platform/threads.h"

#include <iterator>
#include <utility>

#include <process.h>

#include "zemfilesdk/platform/threads_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// The Windows priority for each priority, starting with `kLowestPriority`.
constexpr int kPriorities[] = {THREAD_PRIORITY_IDLE,         THREAD_PRIORITY_LOWEST,
                               THREAD_PRIORITY_BELOW_NORMAL, THREAD_PRIORITY_NORMAL,
                               THREAD_PRIORITY_ABOVE_NORMAL, THREAD_PRIORITY_HIGHEST,
                               THREAD_PRIORITY_TIME_CRITICAL};

using Routine = std::function<void()>;

unsigned __stdcall Run(void* argument) noexcept
{
    const std::unique_ptr<const Routine> routine(static_cast<Routine*>(argument));
    (*routine)();
    return 0;
}

}  // namespace

struct SystemThread::State {
    Handle handle;
};

std::unique_ptr<SystemThread> SystemThread::Start(Routine routine)
{
    // `std::thread` doesn't provide the handle. The new thread could, but waiting for it would block forever
    // if the caller initializes a DLL: Windows runs no new thread before the DLL is ready.
    auto argument = std::make_unique<Routine>(std::move(routine));
    auto state = std::make_shared<State>();
    state->handle.Reset(
        reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, Run, argument.get(), 0, nullptr)));
    if (!state->handle.IsOpen()) return nullptr;
    argument.release();
    return std::unique_ptr<SystemThread>(new SystemThread(std::move(state)));
}

SystemThread::SystemThread() : mState(std::make_shared<State>())
{
    // Duplicate the handle. The value of `GetCurrentThread` means the calling thread in each thread.
    mState->handle = Duplicate(GetCurrentThread());
}

SystemThread::SystemThread(std::shared_ptr<State> state) : mState(std::move(state)) {}

SystemThread::~SystemThread() = default;

bool SystemThread::Wait(int milliseconds) const
{
    const DWORD timeOut = milliseconds < 0 ? INFINITE : static_cast<DWORD>(milliseconds);
    return WaitForSingleObject(mState->handle.Get(), timeOut) == WAIT_OBJECT_0;
}

bool SystemThread::SetPriority(int priority) const
{
    const int value = kPriorities[priority - Thread::kLowestPriority];
    return !Wait(0) && SetThreadPriority(mState->handle.Get(), value);
}

bool SystemThread::GetPriority(int& priority) const
{
    const int value = GetThreadPriority(mState->handle.Get());
    if (Wait(0) || value == THREAD_PRIORITY_ERROR_RETURN) return false;
    for (size_t i = 0; i < std::size(kPriorities); ++i) {
        if (kPriorities[i] == value) priority = Thread::kLowestPriority + static_cast<int>(i);
    }
    return true;
}

bool SystemThread::SetAffinity(uint64_t mask) const
{
    return !Wait(0) && SetThreadAffinityMask(mState->handle.Get(), static_cast<DWORD_PTR>(mask)) != 0;
}

bool CallAroundFork(void (*)(), void (*)(), void (*)())
{
    return true;
}

}  // namespace zemsdk_vq_infra::platform
