#pragma once

#include <cstring>

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/core/class_id.h"

namespace zemsdk_vq_infra {

/// The type name and the subtype name by which native files identify the class of an object. Keys in a
/// `KZemFileClassMap` point to the strings in the `KZemClassIdInfo` of the class.
struct KZemFileClassKey {
    const char* mType;
    const char* mSubType;
};

struct KZemFileClassCompare {
    int operator()(const KZemFileClassKey& a, const KZemFileClassKey& b) const
    {
        const int order = std::strcmp(a.mType, b.mType);
        return order ? order : std::strcmp(a.mSubType, b.mSubType);
    }
};

using KZemFileClassMap = KMap<KZemFileClassKey, kZemClassId, KZemFileClassCompare>;

/// Adds a class to the map, unless the map already contains a class with the same type and subtype names.
void KZemAddFileClass(KZemFileClassMap& map, const kZemClassId& classId);

/// Call this before a class is destroyed. Removes the class from all lists and maps. The classes that derive
/// from it become derived classes of its parent.
void KZemForgetClass(const kZemClassId& classId);

/// Destroys all registered classes, and those that couldn't be registered because their names were already in
/// use.
void KZemReleaseClasses();

}  // namespace zemsdk_vq_infra
