#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/class_table_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/property/typed_property.h"

/// An object of a class of the table that has nothing but what all objects have, and the property "Number"
/// with the default 1.5. `Use` makes it the class's own for as long as the manager lives.
template <int ROW>
class StandIn : public zemsdk_vq_infra::KZemObject {
public:
    static inline zemsdk_vq_infra::kZemClassId ClassId;
    static inline int living = 0;

    static void Use()
    {
        ClassId = zemsdk_vq_infra::KZemGetRowClassId(ROW);
        ClassId.Override(&Binding::CreateFunction);
    }

    zemsdk_vq_infra::kZemClassId GetClassId() const override { return ClassId; }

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
    KZemObject* Clone(KZemObject* container, ECloneType type) const override
    {
        return Binding::Clone(*this, container, type);
    }
    StandIn& operator=(const StandIn& other)
    {
        KZemObject::operator=(other);
        CopyPropertiesFrom(other);
        return *this;
    }

    double GetNumber() const { return mNumber.Get(); }
    void SetNumber(double number) { mNumber.Set(number); }

    zemsdk_vq_infra::KZemTypedProperty<double> mNumber;

protected:
    using Binding = zemsdk_vq_infra::KZemObjectBinding<StandIn>;
    friend Binding;

    StandIn(zemsdk_vq_infra::KZemSdkManager& manager, const char* name) : KZemObject(manager, name)
    {
        ++living;
    }
    ~StandIn() override { --living; }

    bool ConstructProperties(bool forceSet) override
    {
        KZemObject::ConstructProperties(forceSet);
        const double number = 1.5;
        mNumber.FindOrCreate(mNumber, this, "Number", &number, forceSet);
        return true;
    }
};

using Node = StandIn<zemsdk_vq_infra::KZemFindClassRow("KZemNode")>;
using Attribute = StandIn<zemsdk_vq_infra::KZemFindClassRow("KZemNodeAttribute")>;

/// A manager whose nodes and attributes are stand-ins. Each must be gone after it.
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
