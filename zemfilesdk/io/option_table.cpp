#include "zemfilesdk/io/option_table_p.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra::option_table {

KZemProperty AddOption(KZemIOSettings& settings, const KZemProperty& parent, const KOption& row)
{
    const auto add = [&](const void* value, EZemType type) {
        return settings.AddPropertyMinMax(parent, row.mName, row.mType, row.mLabel, value, row.mLimits,
                                          row.mLimits ? row.mLimits + 1 : nullptr, type,
                                          !(row.mFlags & kHidden), !(row.mFlags & kNotSaved));
    };
    KZemProperty option = std::visit(
        [&](const auto& value) {
            using Value = std::decay_t<decltype(value)>;
            if constexpr (std::is_same_v<Value, std::monostate>) {
                return add(nullptr, eZemNone);
            } else if constexpr (std::is_same_v<Value, const char*>) {
                const KString text(value);
                return add(&text, eZemString);
            } else {
                return add(&value, KZemTypeOf<Value>::value);
            }
        },
        row.mValue);
    option.ModifyFlag(static_cast<ZemPropertyFlags::eZemPropertyFlags>(row.mFlags & ~kInternal), true);
    for (int i = 0; i < row.mItems.mCount && row.mItems.mFirst[i]; ++i)
        option.AddEnumValue(row.mItems.mFirst[i]);
    return option;
}

}  // namespace zemsdk_vq_infra::option_table
