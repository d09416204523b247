#pragma once

// Finding the class for a record, and making its object.

#include <cstdint>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

namespace native {

/// Whether the object stands for an asset, which is cloned even when its content can't be loaded.
bool IsAssetInstance(const KZemObject& object);

/// The registered class for a type word and sub-type; invalid when none fits. A class that nothing can build
/// as what it claims to be is passed over: a file can name any.
kZemClassId FindClassId(const char* typeName, const char* subType, const KZemSdkManager& manager);

/// The same, but when none fits, a runtime class below `base` is registered.
kZemClassId ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager,
                           const kZemClassId& base);

/// Stands around each read of a scene, and says how many characters, poses of them and control sets it may
/// make: each takes up to 250 KB, however short its record is, so a small file could ask for gigabytes. The
/// scene of a pose is read within that of its file and shares its budget.
class ZEMSDK_API KRigBudget {
public:
    /// 0 for a scene that lies within another's file.
    explicit KRigBudget(uint64_t fileSize);
    ~KRigBudget();
    KRigBudget(const KRigBudget&) = delete;
    KRigBudget& operator=(const KRigBudget&) = delete;
};

/// Counts one that is to be made. Throws `std::bad_alloc` when there are too many for the file.
ZEMSDK_API void CountRig();

template <class T>
kZemClassId Zem7ResolveClassId(const char* typeName, const char* subType, KZemSdkManager& manager)
{
    return ResolveClassId(typeName, subType, manager, T::ClassId);
}

// The following apply the template to what they answer, and connect it to nothing. Null when nothing could be
// made; an object of the wrong kind is destroyed.

/// A clone of the reference when that is of the class, with nothing but what it inherits: keys, links and the
/// like come from its record. Otherwise a new object: of the class named `classHint` when one is registered,
/// else of the class.
ZEMSDK_API KZemObject* CreateOrCloneObject(const kZemClassId& classId, const char* name,
                                           KZemObject* reference, RecordReadForm& form,
                                           const char* classHint = "");

template <class T>
T* Zem7CreateOrCloneObject(const char* name, KZemObject* reference, RecordReadForm& form,
                           const char* classHint = "")
{
    return KZemCheckedCast<T>(CreateOrCloneObject(T::ClassId, name, reference, form, classHint));
}

/// For resolved classes: the same, but a reference of any class is cloned.
KZemObject* Zem7CreateOrCloneByClassId(const kZemClassId& classId, const char* name, KZemObject* reference,
                                       RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
