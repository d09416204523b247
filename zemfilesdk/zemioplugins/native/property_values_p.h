#pragma once

// Writes and reads the parts of a property record that follow the names: flag letters, value, limits and
// enumeration texts.

#include <string>
#include <string_view>

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;

namespace native {

/// The property flags that files store, each as a letter.
inline constexpr ZemPropertyFlags::eZemPropertyFlags kLetteredFlags =
    ZemPropertyFlags::eFlagAnimatable | ZemPropertyFlags::eFlagAnimated | ZemPropertyFlags::eFlagUserDefined |
    ZemPropertyFlags::eFlagP | ZemPropertyFlags::eFlagL;

/// Returns the letters of the flags that are set, in the order "A+UPL".
std::string GetFlagLetters(const KZemProperty& property);
/// Sets the flags whose letters are in `letters`, and clears the others. Skips flags that already have the
/// right value: setting an inherited flag would store it in the object itself.
void SetFlagLetters(KZemProperty& property, std::string_view letters);

/// Writes the rest of the open record: the value and, for some user-defined properties, limits or enumeration
/// texts.
///
/// If the record must contain limits but the property has none, the function first sets both limits of the
/// property to its current value. It doesn't change the properties of reference clones, which can share their
/// limits with the original.
void WritePropertyValues(KZem& file, KZemProperty& property);

/// Reads the rest of the open record. Call `SetFlagLetters` first, because the flags determine what the
/// record contains. `recordType` is the data type in the record. If `mayCloseEnumTexts` is true, ignores a
/// separator at the end of the enumeration texts. If binary data is damaged, sets an error in `readerError`.
void ReadPropertyValues(KZem& file, KZemProperty& property, const KZemDataType& recordType,
                        bool mayCloseEnumTexts, KError& readerError);

// `WritePropertyValue` and `ReadPropertyValue` ignore limits and enumeration texts.
void WritePropertyValue(KZem& file, const KZemProperty& property);
void ReadPropertyValue(KZem& file, KZemProperty& property, KError& readerError);

}  // namespace native
}  // namespace zemsdk_vq_infra
