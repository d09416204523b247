#pragma once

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
    /// The defaults of the class; invalid while no object of it lives.
    KZemPropertyHandle mClassDefaultRoot;
    int mInstanceCount = 0;
};

}  // namespace zemsdk_vq_infra
