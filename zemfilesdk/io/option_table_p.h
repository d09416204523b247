#pragma once

#include <cstdint>
#include <variant>

#include "zemfilesdk/io/io_settings.h"

/// The rows of the tables from which the settings are filled.
namespace zemsdk_vq_infra::option_table {

// What the property flags mean for an option.
enum : int32_t {
    kHidden = ZemPropertyFlags::eFlagUIH,
    kNotSaved = ZemPropertyFlags::eFlagNotSaved,
    kInternal = kHidden | kNotSaved,
    kGroup = ZemPropertyFlags::eFlagUIG,
    /// An option that a user interface shows as the head of a group.
    kHead = ZemPropertyFlags::eFlagUIBG,
    kExpanded = ZemPropertyFlags::eFlagUIX,
    kPanel = ZemPropertyFlags::eFlagUIP,
    kTopGroup = ZemPropertyFlags::eFlagUITopGroup,
};

/// The items of an enumeration; a null ends them early.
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
    /// A path; each table says from where.
    const char* mParent;
    const char* mName;
    const char* mLabel;
    const KZemDataType& mType;
    std::variant<std::monostate, bool, int, double, const char*, KTime> mValue = {};
    int32_t mFlags = 0;
    KItems mItems = {};
    /// Null, or the least and the greatest value.
    const double* mLimits = nullptr;
    /// Null when the option stands in both top groups.
    const char* mOnlyIn = nullptr;
};

inline constexpr std::monostate kNone{};

KZemProperty AddOption(KZemIOSettings& settings, const KZemProperty& parent, const KOption& row);

}  // namespace zemsdk_vq_infra::option_table
