#pragma once

// What a property record holds behind its names: flag letters, value, limits and enumeration texts.

#include <string>
#include <string_view>

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;

namespace native {

/// The flags that files carry.
inline constexpr ZemPropertyFlags::eZemPropertyFlags kLetteredFlags =
    ZemPropertyFlags::eFlagAnimatable | ZemPropertyFlags::eFlagAnimated | ZemPropertyFlags::eFlagUserDefined |
    ZemPropertyFlags::eFlagP | ZemPropertyFlags::eFlagL;

/// Of "A+UPL", those that the property has.
std::string GetFlagLetters(const KZemProperty& property);
/// Sets the flags whose letters are there and clears the others. A flag that is right already stays
/// inherited.
void SetFlagLetters(KZemProperty& property, std::string_view letters);

/// The rest of the open record: the value, and what the flags ask for. An animatable user property without
/// any limit gets its value as both.
void WritePropertyValues(KZem& file, KZemProperty& property);

/// Reads that rest by the property's own type and flags, so the letters are set first. `recordType` is the
/// data type that the record names; `readerError` learns of a damaged blob.
void ReadPropertyValues(KZem& file, KZemProperty& property, const KZemDataType& recordType,
                        bool mayCloseEnumTexts, KError& readerError);

// The value alone.
void WritePropertyValue(KZem& file, const KZemProperty& property);
void ReadPropertyValue(KZem& file, KZemProperty& property, KError& readerError);

}  // namespace native
}  // namespace zemsdk_vq_infra
