#pragma once

#include <algorithm>
#include <chrono>

namespace zemsdk_vq_infra::platform {

/// A time limit for several waits together. It starts when the object is created.
class Deadline {
public:
    /// A negative number of milliseconds means to wait forever.
    explicit Deadline(int milliseconds)
        : mIsEndless(milliseconds < 0), mEnd(Clock::now() + std::chrono::milliseconds(milliseconds))
    {
    }

    /// Returns the remaining time in milliseconds, or -1 to wait forever.
    int GetRest() const
    {
        if (mIsEndless) return -1;
        const auto rest = std::chrono::ceil<std::chrono::milliseconds>(mEnd - Clock::now());
        return std::max(static_cast<int>(rest.count()), 0);
    }

private:
    using Clock = std::chrono::steady_clock;

    bool mIsEndless;
    Clock::time_point mEnd;
};

}  // namespace zemsdk_vq_infra::platform
