#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager_p.h"

/// A manager that goes with the test. Tests with an order of their own destroy it themselves and set it to
/// null.
class ManagerFixture : public testing::Test {
protected:
    ~ManagerFixture() override
    {
        if (manager) manager->Destroy();
    }

    /// The living objects of a class and of its subclasses.
    template <class T>
    int CountLiving() const
    {
        using Private = zemsdk_vq_infra::KZemSdkManagerPrivate;
        const auto& objects = Private::Of(*manager).mLists[Private::eAllObjects];
        int count = 0;
        for (int i = 0; i < objects.GetCount(); ++i) count += objects.Get(i)->Is(T::ClassId);
        return count;
    }

    zemsdk_vq_infra::KZemSdkManager* manager = zemsdk_vq_infra::KZemSdkManager::Create();
};
