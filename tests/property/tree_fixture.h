// tests/property/tree_fixture.h
#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/property/string_symbol.h"
#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// The predefined data types, and a tree of properties that no object owns.
class TreeFixture : public testing::Test {
protected:
    TreeFixture()
    {
        KZemStringSymbol::AllocateGlobalStringSymbolMap();
        KZemTypesInit(nullptr);
        handle = KZemPropertyHandle::Create("Root", eZemNone);
        root = handle;
    }
    ~TreeFixture() override
    {
        handle.Destroy();
        KZemTypesRelease(nullptr);
        KZemStringSymbol::FreeGlobalStringSymbolMap();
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
