#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// A number that an object takes along when it travels.
inline KZemProperty AddNumber(KZemObject* object, const char* name, double value)
{
    KZemProperty property = KZemProperty::Create(object, name, DTDouble);
    property.Set(&value, DTDouble.GetType());
    return property;
}

/// -1 for null.
inline double Number(const KZemObject* object, const char* name)
{
    return object ? KZemGet<double>(object->FindProperty(name)) : -1;
}

/// What documents that are no scenes may hold too.
constexpr const char* kShelfClasses[] = {"KZemCache",       "KZemGenericNode",    "KZemConstraintParent",
                                         "KZemContainer",   "KZemControlSetPlug", "KZemMesh",
                                         "KZemSurfacePhong"};

/// A document with a marked object of each of these classes.
inline KZemDocument* MakeShelf(KZemSdkManager& manager)
{
    KZemDocument* shelf = KZemDocument::Create(&manager, "shelf");
    for (const char* name : kShelfClasses) {
        auto* object = KZemCheckedCast<KZemObject>(manager.FindClass(name).Create(manager, name));
        EXPECT_TRUE(object) << name;
        if (!object) continue;
        shelf->ConnectSrcObject(object);
        AddNumber(object, "mark", 3);
    }
    return shelf;
}

inline void ExpectShelf(const KZemDocument& copy)
{
    for (const char* name : kShelfClasses) {
        const KZemObject* object = copy.FindSrcObject(name);
        ASSERT_TRUE(object) << name;
        EXPECT_EQ(object->GetRuntimeClassId(), copy.GetZemSdkManager()->FindClass(name)) << name;
        EXPECT_EQ(Number(object, "mark"), 3) << name;
    }
}

}  // namespace zemsdk_vq_infra
