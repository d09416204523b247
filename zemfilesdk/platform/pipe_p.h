#pragma once

#include <chrono>
#include <string>

namespace zemsdk_vq_infra::platform {

/// Returns a short name for a pipe whose own name is too long for the system. Both processes get the same
/// result.
std::string GetShortPipeName(const std::string& name);

/// The end of a time-out.
class Deadline {
public:
    /// Starts the time-out. A negative number of milliseconds means to wait forever.
    explicit Deadline(int milliseconds);

    /// Returns the remaining time in milliseconds, or -1 to wait forever.
    int GetRest() const;

private:
    bool mIsEndless;
    std::chrono::steady_clock::time_point mEnd;
};

}  // namespace zemsdk_vq_infra::platform
