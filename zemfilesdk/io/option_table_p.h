#pragma once

#include <cstdint>
#include <variant>

#include "zemfilesdk/io/io_settings.h"

/// Tables of import and export options.
namespace zemsdk_vq_infra::option_table {

// Short names for the property flags that describe options.
enum : int32_t {
    kHidden = ZemPropertyFlags::eFlagUIH,
    kNotSaved = ZemPropertyFlags::eFlagNotSaved,
    kInternal = kHidden | kNotSaved,
    kGroup = ZemPropertyFlags::eFlagUIG,
    /// An option that user interfaces show as the header of a group.
    kHead = ZemPropertyFlags::eFlagUIBG,
    kExpanded = ZemPropertyFlags::eFlagUIX,
    kPanel = ZemPropertyFlags::eFlagUIP,
    kTopGroup = ZemPropertyFlags::eFlagUITopGroup,
};

/// The values that users can choose for an option with an enumeration. A null pointer at the end of the array
/// is ignored.
struct KItems {
    constexpr KItems() = default;
    template <int COUNT>
    constexpr KItems(const char* const (&items)[COUNT]) : mFirst(items), mCount(COUNT)
    {
    }

    const char* const* mFirst = nullptr;
    int mCount = 0;
};

struct KOption {
    /// The path of the parent. Each table describes what its paths are relative to.
    const char* mParent;
    const char* mName;
    const char* mLabel;
    const KZemDataType& mType;
    std::variant<std::monostate, bool, int, double, const char*, KTime> mValue = {};
    int32_t mFlags = 0;
    KItems mItems = {};
    /// Points to the minimum and the maximum. Null if there are no limits.
    const double* mLimits = nullptr;
    /// The group "Import" or "Export" if only this group has the option. Null if both groups have it.
    const char* mOnlyIn = nullptr;
};

inline constexpr std::monostate kNone{};

KZemProperty AddOption(KZemIOSettings& settings, const KZemProperty& parent, const KOption& row);

}  // namespace zemsdk_vq_infra::option_table
