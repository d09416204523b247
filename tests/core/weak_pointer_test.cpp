#include "zemfilesdk/core/weak_pointer.h"

#include <vector>

#include <gtest/gtest.h>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

using namespace zemsdk_vq_infra;

namespace {

/// There are so many pointers that several objects share a hash.
TEST(WeakPointer, BecomesNullOnlyWhenItsOwnObjectIsDestroyed)
{
    constexpr size_t kCount = 3000;
    KZemSdkManager* manager = KZemSdkManager::Create();
    std::vector<KZemObject*> objects;
    std::vector<KZemWeakPointer<KZemObject>> pointers;
    for (size_t i = 0; i < kCount; ++i) {
        objects.push_back(KZemObject::Create(manager, ""));
        pointers.push_back(i % 3 ? KZemWeakPointer<KZemObject>(objects[i]) : nullptr);
    }
    for (size_t i = 0; i < kCount; i += 2) objects[i]->Destroy();
    for (size_t i = 0; i < kCount; ++i) {
        ASSERT_EQ(pointers[i].Get(), i % 3 && i % 2 ? objects[i] : nullptr) << i;
    }
    for (size_t i = 1; i < kCount; i += 2) objects[i]->Destroy();
    for (size_t i = 0; i < kCount; ++i) ASSERT_EQ(pointers[i].Get(), nullptr) << i;
    manager->Destroy();
}

}  // namespace
