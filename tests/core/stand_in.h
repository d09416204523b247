#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/class_table_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"

/// Replaces the library class `Base` in tests. The class counts its objects, copies their values to clones,
/// and has the property "Number" with the default value 1.5.
template <class Base>
class StandIn : public Base {
public:
    using KZemObject = zemsdk_vq_infra::KZemObject;

    static inline int living = 0;

    /// Makes SDK managers create this class instead of `Base`, until the last manager is destroyed.
    static void Use() { Base::ClassId.Override(&Binding::CreateFunction); }

    static StandIn* Create(zemsdk_vq_infra::KZemSdkManager* manager, const char* name)
    {
        return Binding::Create(manager, name);
    }
    static StandIn* Create(KZemObject* container, const char* name)
    {
        return Binding::Create(container, name);
    }
    static StandIn* SdkManagerCreate(zemsdk_vq_infra::KZemSdkManager* manager, const char* name,
                                     const KZemObject* from)
    {
        return Binding::New(manager, name, from);
    }
    KZemObject* Clone(KZemObject* container, KZemObject::ECloneType type) const override
    {
        return Binding::Clone(*this, container, type);
    }
    StandIn& operator=(const StandIn& other)
    {
        KZemObject::operator=(other);
        this->CopyPropertiesFrom(other);
        return *this;
    }

    double GetNumber() const { return mNumber.Get(); }
    void SetNumber(double number) { mNumber.Set(number); }

    zemsdk_vq_infra::KZemTypedProperty<double> mNumber;

protected:
    using Binding = zemsdk_vq_infra::KZemObjectBinding<StandIn>;
    friend Binding;

    StandIn(zemsdk_vq_infra::KZemSdkManager& manager, const char* name) : Base(manager, name) { ++living; }
    ~StandIn() override { --living; }

    bool ConstructProperties(bool forceSet) override
    {
        Base::ConstructProperties(forceSet);
        const double number = 1.5;
        mNumber.FindOrCreate(mNumber, this, "Number", &number, forceSet);
        return true;
    }
};

using Node = StandIn<zemsdk_vq_infra::KZemNode>;
using Attribute = StandIn<zemsdk_vq_infra::KZemNodeAttribute>;

/// Provides an SDK manager that creates a `Node` for each node, and an `Attribute` for each plain attribute.
/// Checks that the manager destroys all of them.
class ObjectFixture : public testing::Test {
protected:
    ObjectFixture()
    {
        Node::Use();
        Attribute::Use();
    }
    ~ObjectFixture() override
    {
        manager->Destroy();
        EXPECT_EQ(Node::living + Attribute::living, 0);
    }

    zemsdk_vq_infra::KZemSdkManager* manager = zemsdk_vq_infra::KZemSdkManager::Create();
};
