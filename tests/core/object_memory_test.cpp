// Tests of the memory that objects need during queries and while they are destroyed.

#include <algorithm>
#include <string>
#include <vector>

#include "tests/core/stand_in.h"
#include "tests/system/memory.h"

using namespace zemsdk_vq_infra;

namespace {

/// Measures the heap when it is destroyed. `most` is the largest result.
class Gauge : public KZemObject {
public:
    static inline double most = 0;

    static void Create(KZemObject* container)
    {
        auto* gauge = new Gauge(*container->GetZemSdkManager());
        gauge->Construct(nullptr);
        gauge->GetZemSdkManager()->RegisterObject(gauge);
        container->ConnectSrcObject(gauge);
    }

private:
    explicit Gauge(KZemSdkManager& manager) : KZemObject(manager, "gauge") {}
    ~Gauge() override { most = std::max(most, GetHeapInUse()); }
};

class ObjectMemory : public testing::Test {
protected:
    void SetUp() override
    {
        const double before = GetHeapInUse();
        KZemSdkManager* manager = KZemSdkManager::Create();
        const bool isMeasured = GetHeapInUse() > before;
        manager->Destroy();
        if (!isMeasured) GTEST_SKIP() << "Another allocator is in use.";
    }
};

}  // namespace

TEST_F(ObjectMemory, ClonesDestroyedWithTheirOriginalDoNotCopyItsValues)
{
    // A reference clone reads its values from its original. If the original is destroyed, the clone normally
    // gets a copy of them. But this would waste memory if the clone is about to be destroyed too.
    const struct {
        const char* name;
        int originals;
        int clonesOfEach;
        bool destroysDocument;
    } cases[] = {
        {"document", 1, 1000, true},
        {"manager", 1, 1000, false},
        {"many originals", 500, 1, true},
    };
    for (const auto& c : cases) {
        const double empty = GetHeapInUse();
        KZemSdkManager* manager = KZemSdkManager::Create();
        KZemDocument* document = KZemDocument::Create(manager, "");
        KZemObject* first = KZemCollection::Create(document, "");
        for (int i = 0; i < 70; ++i) KZemProperty::Create(first, std::to_string(i).c_str(), DTDouble);
        std::vector<KZemObject*> originals = {first};
        while (int(originals.size()) < c.originals) {
            originals.push_back(first->Clone(document, KZemObject::eReferenceClone));
        }
        // When it is destroyed, the gauge measures how much memory is in use.
        Gauge::Create(document);
        for (KZemObject* original : originals) {
            for (int i = 0; i < c.clonesOfEach; ++i) original->Clone(document, KZemObject::eReferenceClone);
        }

        const double built = GetHeapInUse();
        Gauge::most = 0;
        if (c.destroysDocument) document->Destroy();
        manager->Destroy();
        // `most` is the memory in use during the destruction. Copies of the values would need much more.
        EXPECT_GT(Gauge::most, empty) << c.name;
        EXPECT_LE(Gauge::most - empty, 1.2 * (built - empty)) << c.name;
    }
}

TEST_F(ObjectMemory, QueriesByClassAllocateNoCacheForFewConnections)
{
    // If an object has many connections, it caches which of them belong to a class. Here, each object has
    // only a few.
    KZemSdkManager* manager = KZemSdkManager::Create();
    std::vector<KZemObject*> objects(1000);
    for (KZemObject*& object : objects) {
        object = KZemCollection::Create(manager, "");
        KZemCollection::Create(object, "member");
    }
    const double before = GetHeapInUse();
    for (KZemObject* object : objects) {
        EXPECT_EQ(object->GetSrcObjectCount(KZemCollection::ClassId), 1);
        EXPECT_EQ(object->FindSrcObject("member")->GetDstObject(KZemCollection::ClassId), object);
        EXPECT_EQ(object->GetSrcObject(KZemNode::ClassId), nullptr);
        EXPECT_EQ(object->GetDstPropertyCount(), 0);
    }
    EXPECT_LT(GetHeapInUse() - before, 8.0 * objects.size());  // A cache would need more than 8 bytes.
    manager->Destroy();
}
