#include "zemfilesdk/attributes/cache.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/vertex_cache_deformer.h"

using namespace zemsdk_vq_infra;

using Cache = ManagerFixture;

TEST_F(Cache, RecordsErrorBecauseCacheFilesAreNotSupported)
{
    // Creating a cache already records the error. A reference clone starts without an error, so its id is -1.
    KZemCache* cache = KZemCache::Create(manager, "");
    EXPECT_STREQ(cache->GetLastErrorString(), "Point cache data is not supported on this architecture");
    EXPECT_EQ(cache->TypedClone(nullptr, KZemObject::eReferenceClone)->GetLastErrorID(), -1);

    cache->GetError().ClearLastError();
    // The getters for the file name and the file format don't record the error. The strings don't change.
    KString relative = "a", absolute = "b";
    cache->GetCacheFileName(relative, absolute);
    EXPECT_STREQ((relative + absolute).Buffer(), "ab");
    EXPECT_EQ(cache->GetCacheFileFormat(), 0);
    EXPECT_EQ(cache->GetLastErrorID(), -1);
    // Functions that need the content of the file fail, and record the error.
    EXPECT_EQ(cache->GetChannelCount(), -1);
    EXPECT_EQ(cache->GetLastErrorID(), KZemCache::eUnsupportedArchitecture);
}

TEST_F(Cache, SetCacheReplacesAllCachesOfDeformerAndDeepCloneHasSameCache)
{
    auto* deformer = KZemVertexCacheDeformer::Create(manager, "");
    EXPECT_TRUE(deformer->IsActive());
    KZemCache::Create(deformer, "first");
    KZemCache::Create(deformer, "second");
    KZemCache* cache = KZemCache::Create(manager, "third");
    deformer->SetCache(cache);    // Replaces the first two caches.
    deformer->SetCache(nullptr);  // Does nothing.
    deformer->SetActive(false);
    deformer->SetCacheChannel("cloth");
    EXPECT_EQ(deformer->GetSrcObjectCount(), 1);  // Only the third cache.

    // The clone keeps the cache and the settings after the original is destroyed.
    const auto* clone = deformer->TypedClone(nullptr, KZemObject::eDeepClone);
    deformer->Destroy();
    EXPECT_EQ(clone->GetCache(), cache);
    EXPECT_FALSE(clone->IsActive());
    EXPECT_STREQ(clone->GetCacheChannel().Buffer(), "cloth");
    cache->Destroy();
    EXPECT_EQ(clone->GetCache(), nullptr);
}
