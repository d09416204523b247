#pragma once

#include <atomic>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// The data of a class of objects. Each `kZemClassId` of the class points to it.
class ZEMSDK_API KZemClassIdInfo {
public:
    KString mName;
    KZemClassIdInfo* mParent = nullptr;
    /// Creates the objects of the class. If this is null, the function of the nearest ancestor that has one
    /// is used.
    KZemClassCreateFunction mCreate = nullptr;
    KString mFileTypeName;
    KString mFileSubTypeName;
    KString mObjectTypePrefix;
    /// The root of the default properties. It is valid only while the class has objects, and only after the
    /// first of them has been constructed.
    KZemPropertyHandle mClassDefaultRoot;
    std::atomic<int> mInstanceCount{0};
};

/// Whether `kZemClassId::Create` can create objects that have all member functions of the class.
///
/// Returns false for a library class without a create function, such as `KZemAnimCurve`, unless the host has
/// set one. Also returns false for a class that derives from such a class and has no create function either.
/// For these classes, `kZemClassId::Create` returns an object of an ancestor, or null.
///
/// UI widgets such as "KZemUIWidgetAngle" don't need a create function: they have no C++ class, and their
/// parent class creates their objects.
ZEMSDK_API bool KZemCanBuildClass(const kZemClassId& classId);

}  // namespace zemsdk_vq_infra
