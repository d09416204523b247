#pragma once

#include <cstring>

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/core/class_id.h"

namespace zemsdk_vq_infra {

/// What a native file says of an object's class. The texts in a map are those of the class record.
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

/// The first class of a key keeps it.
void KZemAddFileClass(KZemFileClassMap& map, const kZemClassId& classId);

/// Takes a class whose record goes out of every place that knows it. The classes below it get its parent.
void KZemForgetClass(const kZemClassId& classId);

/// Frees the records of all classes that were registered, refused ones included.
void KZemReleaseClasses();

}  // namespace zemsdk_vq_infra
