#pragma once

#include <utility>
#include <vector>

namespace zemsdk_vq_infra::native {

/// The export settings of a write with motion options: while it lives, animation is on and the rest is off.
class KMotionSettings {
public:
    KMotionSettings();
    KMotionSettings(const KMotionSettings&) = delete;
    KMotionSettings& operator=(const KMotionSettings&) = delete;
    ~KMotionSettings();

private:
    /// The paths that were changed, and what they held.
    std::vector<std::pair<const char*, bool>> mFormer;
};

}  // namespace zemsdk_vq_infra::native
