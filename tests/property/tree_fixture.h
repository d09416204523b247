#pragma once

#include "tests/property/property_fixture.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// Provides the predefined data types, and a tree of properties without an object.
class TreeFixture : public PropertyFixture {
protected:
    TreeFixture()
    {
        KZemTypesInit(nullptr);
        handle = KZemPropertyHandle::Create("Root", eZemNone);
        root = handle;
    }
    ~TreeFixture() override
    {
        handle.Destroy();
        KZemTypesRelease(nullptr);
    }

    KZemProperty Add(const char* name, const KZemDataType& type = DTDouble)
    {
        return KZemProperty::Create(root, name, type, "", false);
    }

    template <typename T>
    KZemTypedProperty<T> Add(const char* name, const KZemDataType& type, const T& value)
    {
        KZemTypedProperty<T> property = Add(name, type);
        property.Set(value);
        return property;
    }

    KZemPropertyHandle handle;
    KZemProperty root;
};

}  // namespace zemsdk_vq_infra
