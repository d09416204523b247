#pragma once

// Finds the class for an object record, and creates the object.

#include <cstdint>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

namespace native {

/// Whether the object represents an asset of the host. Such an object is cloned even if its content can't be
/// loaded.
bool IsAssetInstance(const KZemObject& object);

/// Returns the class that is registered for the type name and the sub-type of a record, or an invalid id if
/// there is none. A file can contain any class name, so this function ignores classes that can't be
/// instantiated.
kZemClassId FindClassId(const char* typeName, const char* subType, const KZemSdkManager& manager);

/// Does the same as `FindClassId`, but registers a new class derived from `base` if it finds none.
kZemClassId ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager,
                           const kZemClassId& base);

/// Limits how many characters, character poses and control sets can be created while a file is read. Each of
/// them needs up to 250 KB of memory, even if its record is very short. Without a limit, a small file could
/// use up the memory.
///
/// Readers create a `KRigBudget` each time they read a document. A character pose contains a nested scene.
/// While this scene is read, a second `KRigBudget` exists, but the limit of the outer one still applies.
class ZEMSDK_API KRigBudget {
public:
    /// `fileSize` is in bytes. The larger the file, the more objects can be created. Pass 0 for a nested
    /// scene, because its data is a part of the same file.
    explicit KRigBudget(uint64_t fileSize);
    ~KRigBudget();
    KRigBudget(const KRigBudget&) = delete;
    KRigBudget& operator=(const KRigBudget&) = delete;
};

/// Must be called before a character, character pose or control set is created. Throws `std::bad_alloc` if
/// there are too many of them for the size of the file.
ZEMSDK_API void CountRig();

template <class T>
kZemClassId Zem7ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager)
{
    return ResolveClassId(typeName, subType, manager, T::ClassId);
}

// Functions that create the object of a record. They set the default values that the file contains for the
// object's class, but don't connect the object. They return null if the object can't be created.

/// Creates an object of the class `classId`. If `reference` belongs to this class, the new object is a
/// reference clone of `reference`. The clone only inherits property values. The animation and the connections
/// of `reference` aren't copied, because the file contains those of the clone.
///
/// Otherwise, the new object isn't a clone. If `classHint` is the name of a registered class, creates the
/// object from that class instead of `classId`.
ZEMSDK_API KZemObject* CreateOrCloneObject(const kZemClassId& classId, const char* name,
                                           KZemObject* reference, RecordReadForm& form,
                                           const char* classHint = "");

template <class T>
T* Zem7CreateOrCloneObject(const char* name, KZemObject* reference, RecordReadForm& form,
                           const char* classHint = "")
{
    return KZemCheckedCast<T>(CreateOrCloneObject(T::ClassId, name, reference, form, classHint));
}

/// Does the same as `CreateOrCloneObject`, but clones `reference` even if it belongs to another class. Use
/// this function for classes from `ResolveClassId`.
KZemObject* Zem7CreateOrCloneByClassId(const kZemClassId& classId, const char* name, KZemObject* reference,
                                       RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
