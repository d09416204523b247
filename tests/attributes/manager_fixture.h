#pragma once

#include <gtest/gtest.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

/// A manager for the length of a test.
class ManagerFixture : public testing::Test {
protected:
    ~ManagerFixture() override { manager->Destroy(); }

    /// The living objects of a class and of its subclasses.
    template <class T>
    int CountLiving() const
    {
        const zemsdk_vq_infra::KZemObject* const any = nullptr;
        int count = 0;
        for (int i = 0; i < manager->GetSrcObjectCount(any); ++i) {
            count += manager->GetSrcObject(any, i)->Is(T::ClassId);
        }
        return count;
    }

    zemsdk_vq_infra::KZemSdkManager* manager = zemsdk_vq_infra::KZemSdkManager::Create();
};
