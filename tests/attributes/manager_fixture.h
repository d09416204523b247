#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager_p.h"

/// Provides an SDK manager, and destroys it after the test. If a test destroys the manager itself, it must
/// set `manager` to null or to a new manager.
class ManagerFixture : public testing::Test {
protected:
    ~ManagerFixture() override
    {
        if (manager) manager->Destroy();
    }

    /// Returns the number of existing objects of a class and its subclasses.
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
