#pragma once

// Property records: which properties of an object get one, what it opens with, and where a reader puts it.

#include <functional>
#include <string>

#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KError;
class KZem;
class KZemObject;
class KZemSdkManager;

namespace native {

/// What differs between the property blocks of the versions.
struct KPropertyLayout {
    const char* mRecordName;
    /// Tells when the name of a data type follows from the type word, so that it is left empty. Null where
    /// the records have no place for it.
    int (*mCompareTypeNames)(const char*, const char*);
    /// Whether each enumeration text may have a separator behind it, the last one too.
    bool mMayCloseEnumTexts;
};

class KTemplateDefaults;

/// The property in which a new object differs from its class, if any: a marker starts red. It is always
/// written.
KZemProperty GetPresetProperty(const KZemObject& object);

/// Calls `write` for the properties that a reader won't give the object by itself: neither does it find them
/// in the reference that it clones, nor in the defaults that the file tells; null when it tells none. Those
/// for which `isNeeded` answers true are always among them. The name to write is null for the hierarchical
/// one.
void ForEachWrittenProperty(KZemObject& object, const KZemObject* writtenReference,
                            const KTemplateDefaults* defaults,
                            const std::function<bool(const KZemProperty&)>& isNeeded,
                            const std::function<void(KZemProperty&, const char* name)>& write);

/// Nothing for a property that isn't saved. The name is the hierarchical one unless another is given; the
/// letters go behind those of the flags.
void WritePropertyRecord(KZem& file, KZemProperty& property, const KPropertyLayout& layout,
                         const char* name = nullptr, const char* letters = "");

/// What a property record opens with.
struct KPropertyHead {
    KPropertyHead(KZem& file, const KPropertyLayout& layout, const KZemSdkManager& manager);

    std::string mName;
    std::string mTypeName;
    /// Invalid when neither name is known; then the record is skipped.
    KZemDataType mType;
    std::string mLetters;
    bool mMayCloseEnumTexts;
};

/// A new property for the open record; invalid when the parent that its name asks for doesn't exist.
KZemProperty CreatePropertyFor(KZem& file, const KPropertyHead& head, KZemObject& object);

/// The property that the open record means; invalid when there is none yet. A clone doesn't write into what
/// it inherits a value of another type for: that is a later namesake on its original, beside its own.
KZemProperty FindPropertyFor(KZem& file, const KPropertyHead& head, KZemObject& object);

/// Flags and value, from the rest of the open record.
void ReadPropertyRecord(KZem& file, const KPropertyHead& head, KZemProperty& property, KError& readerError);

/// "ObjectFlags", unless they are 0 for the object and for the reference that a reader will clone.
void WriteObjectFlags(KZem& file, const KZemObject& object, const KZemObject* writtenReference);
void ReadObjectFlags(KZem& file, KZemObject& object);

}  // namespace native
}  // namespace zemsdk_vq_infra
