#pragma once

#include <cstdint>
#include <functional>
#include <memory>

namespace zemsdk_vq_infra::platform {

/// Refers to a thread of this process, in the way that the operating system requires. `Thread` contains what
/// doesn't depend on the system.
class SystemThread {
public:
    /// Creates a thread that calls `routine`. Returns null if the system can't create a thread.
    static std::unique_ptr<SystemThread> Start(std::function<void()> routine);

    /// Refers to the calling thread.
    SystemThread();
    ~SystemThread();

    /// Waits until the thread has ended and has destroyed its `thread_local` objects, but no longer than
    /// `milliseconds`. A negative number means to wait forever. Returns whether the thread has ended.
    bool Wait(int milliseconds) const;

    // These functions do what `Thread` describes. `SetPriority` expects a valid priority.

    bool SetPriority(int priority) const;
    bool GetPriority(int& priority) const;
    bool SetAffinity(uint64_t mask) const;

private:
    struct State;
    explicit SystemThread(std::shared_ptr<State> state);

    std::shared_ptr<State> mState;
};

}  // namespace zemsdk_vq_infra::platform
