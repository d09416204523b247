#pragma once

#include <atomic>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// The record of an object class. Callers hold `kZemClassId`s.
class ZEMSDK_API KZemClassIdInfo {
public:
    KString mName;
    KZemClassIdInfo* mParent = nullptr;
    /// Null when the nearest ancestor's function builds the objects.
    KZemClassCreateFunction mCreate = nullptr;
    KString mFileTypeName;
    KString mFileSubTypeName;
    KString mObjectTypePrefix;
    /// The defaults of the class. Invalid until its first object is complete, and without objects.
    KZemPropertyHandle mClassDefaultRoot;
    std::atomic<int> mInstanceCount{0};
};

/// Whether an object made for the class is what the class stands for. False for a class of the library that
/// lacks its create function, such as `KZemAnimCurve` until a host sets one, and for what derives from it
/// without bringing one: they give objects of an ancestor, which lookups by class would take for theirs.
ZEMSDK_API bool KZemCanBuildClass(const kZemClassId& classId);

}  // namespace zemsdk_vq_infra
