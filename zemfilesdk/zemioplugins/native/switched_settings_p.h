#pragma once

#include <utility>
#include <vector>

namespace zemsdk_vq_infra::native {

/// Turns IO settings on or off while it lives.
class KSwitchedSettings {
public:
    using KValues = std::vector<std::pair<const char*, bool>>;

    explicit KSwitchedSettings(const KValues& values);
    KSwitchedSettings(const KSwitchedSettings&) = delete;
    KSwitchedSettings& operator=(const KSwitchedSettings&) = delete;
    ~KSwitchedSettings();

private:
    KValues mFormer;
};

}  // namespace zemsdk_vq_infra::native
