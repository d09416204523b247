#pragma once

// Writes and reads the records of properties, and decides which properties need a record.

#include <functional>
#include <string>

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;
class KZemObject;
class KZemSdkManager;

namespace native {

/// Describes the layout of property records, which depends on the native version.
struct KPropertyLayout {
    const char* mRecordName;
    /// Compares the two type names in a record, and returns 0 if they are equal. The record then contains an
    /// empty string instead of the second name. Null if records contain only one type name.
    int (*mCompareTypeNames)(const char*, const char*);
    /// Whether the list of enumeration texts can end with a separator.
    bool mMayCloseEnumTexts;
};

class KTemplateDefaults;

/// Returns the property that new objects set to another value than the default of their class. Only markers
/// have such a property: "Color", which is red in new markers. Returns an invalid property for other objects.
///
/// `ForEachWrittenProperty` always includes this property, unless the file stores the object as a clone.
KZemProperty GetPresetProperty(const KZemObject& object);

/// Calls `write` for each property that the file must contain. Leaves out properties if readers get the same
/// values from `writtenReference`, the original that they clone, or from `defaults`, the default values in
/// the file. Both can be null.
///
/// If `isNeeded` is given, also writes the properties for which it returns true. The argument `name` of
/// `write` is the name of the property in the file, or null if this is the hierarchical name.
void ForEachWrittenProperty(KZemObject& object, const KZemObject* writtenReference,
                            const KTemplateDefaults* defaults,
                            const std::function<bool(const KZemProperty&)>& isNeeded,
                            const std::function<void(KZemProperty&, const char* name)>& write);

/// Writes the record of a property, unless the property is marked as not saved. If `name` is null, writes the
/// hierarchical name of the property. Appends `letters` to the letters of the property's flags.
void WritePropertyRecord(KZem& file, KZemProperty& property, const KPropertyLayout& layout,
                         const char* name = nullptr, const char* letters = "");

/// The values at the start of a property record.
struct KPropertyHead {
    KPropertyHead(KZem& file, const KPropertyLayout& layout, const KZemSdkManager& manager);

    std::string mName;
    std::string mTypeName;
    /// The data type. Invalid if the type names in the record are unknown: callers then skip the record.
    KZemDataType mType;
    std::string mLetters;
    bool mMayCloseEnumTexts;
};

/// Creates the property that the open record describes. If the name contains a parent property that doesn't
/// exist, the result is invalid.
KZemProperty CreatePropertyFor(KZem& file, const KPropertyHead& head, KZemObject& object);

/// Finds the property that the open record describes. The result is invalid if the object has no such
/// property.
///
/// A clone can inherit a property that has the same name as the one in the record, but a different type. This
/// happens if the property was added to the original later. The result is then invalid too, so that the clone
/// gets a property of its own.
KZemProperty FindPropertyFor(KZem& file, const KPropertyHead& head, KZemObject& object);

/// Sets the flags of the property to those in `head`, and reads its value from the rest of the open record.
void ReadPropertyRecord(KZem& file, const KPropertyHead& head, KZemProperty& property, KError& readerError);

/// Writes the record "ObjectFlags". Leaves it out if the flags are 0 for the object and for
/// `writtenReference`, the original that readers will clone.
void WriteObjectFlags(KZem& file, const KZemObject& object, const KZemObject* writtenReference);
void ReadObjectFlags(KZem& file, KZemObject& object);

}  // namespace native
}  // namespace zemsdk_vq_infra
