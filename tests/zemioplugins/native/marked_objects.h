#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// Adds a property of the type double to an object.
inline KZemProperty AddNumber(KZemObject* object, const char* name, double value)
{
    KZemProperty property = KZemProperty::Create(object, name, DTDouble);
    property.Set(&value, DTDouble.GetType());
    return property;
}

/// Returns the value of a property of the type double, or -1 if `object` is null.
inline double Number(const KZemObject* object, const char* name)
{
    return object ? KZemGet<double>(object->FindProperty(name)) : -1;
}

/// Classes whose objects can also belong to documents that aren't scenes.
constexpr const char* kShelfClasses[] = {"KZemCache",       "KZemGenericNode",    "KZemConstraintParent",
                                         "KZemContainer",   "KZemControlSetPlug", "KZemMesh",
                                         "KZemSurfacePhong"};

/// Creates a document with an object of each class in `kShelfClasses`. Each object has the property "mark".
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

/// Checks that `copy` contains the objects of `MakeShelf` with their classes and properties.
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
