#include <chrono>
#include <functional>
#include <future>
#include <thread>
#include <vector>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace forest {

/// A class of a host. Calls `sOnFirst` while it constructs the properties of its first object.
class Tree : public KZemObject {
    KZEM_DECLARE_OBJECT(Tree);

public:
    KZemTypedProperty<double> mHeight;
    static std::function<void(Tree&)> sOnFirst;

protected:
    bool ConstructProperties(bool forceSet) override
    {
        KZemObject::ConstructProperties(forceSet);
        if (const auto onFirst = forceSet ? std::exchange(sOnFirst, nullptr) : nullptr) onFirst(*this);
        const double height = 2;
        mHeight.FindOrCreate(mHeight, this, "Height", &height, forceSet);
        return true;
    }
};

KZEM_DEFINE_OBJECT(Tree);
std::function<void(Tree&)> Tree::sOnFirst;
Tree::Tree(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}
Tree::~Tree() = default;

}  // namespace forest

using forest::Tree;

namespace {

class ClassDefaults : public ManagerFixture {
protected:
    ClassDefaults()
    {
        Tree::ClassId = manager->Internal_RegisterZemClass("Tree", KZemObject::ClassId,
                                                           &KZemObjectBinding<Tree>::CreateFunction);
    }
};

KZemPropertyPage* GetDefaults(const KZemObject& object)
{
    return object.GetPropertyHandle().GetPage()->GetInstanceOf();
}

KZemPropertyPage* GetDefaultsOfTrees()
{
    return Tree::ClassId.GetRootClassDefaultPropertyHandle()->GetPage();
}

}  // namespace

TEST_F(ClassDefaults, TwoThreadsCanCreateFirstObjectOfClassAtSameTime)
{
    // The first object of a class creates the default values of this class. Here, two threads create their
    // first tree at the same time. They must not wait for each other, because this would be a deadlock. The
    // class gets the defaults that are complete first.
    KZemSdkManager* otherManager = nullptr;
    Tree* other = nullptr;
    bool isFinished = false;
    std::thread thread;
    // `sOnFirst` is called while the properties of the first tree are constructed. It waits until another
    // thread has created a tree too.
    Tree::sOnFirst = [&](Tree&) {
        std::promise<void> promise;
        const std::future<void> future = promise.get_future();
        thread = std::thread([&, promise = std::move(promise)]() mutable {
            otherManager = KZemSdkManager::Create();
            KZemDocumentInfo::Create(otherManager, "");
            other = Tree::Create(otherManager, "");
            promise.set_value();
        });
        isFinished = future.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
        EXPECT_TRUE(isFinished && other->mHeight.Get() == 2);
    };
    Tree* first = Tree::Create(manager, "");
    thread.join();

    // `other` was complete before `first`, so its defaults became those of the class. `GetDefaults` returns
    // the defaults that a tree uses.
    Tree* later = Tree::Create(manager, "");
    EXPECT_EQ(GetDefaults(*other), GetDefaultsOfTrees());
    EXPECT_EQ(GetDefaults(*later), GetDefaultsOfTrees());
    EXPECT_NE(GetDefaults(*first), GetDefaultsOfTrees());
    for (Tree* tree : {first, later}) {
        EXPECT_EQ(tree->mHeight.Get(), 2);
        EXPECT_EQ(tree->mHeight.GetValueInheritType(), eInheritTypeInherit);
    }
    otherManager->Destroy();
    // A clone of `first` keeps its value after `first` is destroyed.
    Tree* clone = Tree::CreateForClone(manager, "", first);
    first->Destroy();
    EXPECT_EQ(clone->mHeight.Get(), 2);
}

TEST_F(ClassDefaults, ConstructPropertiesCanCreateObjectsOfSameClass)
{
    // The first object of a class creates the default values of this class. Here, it creates a second object
    // before it is complete itself. Both objects must use the same defaults.
    Tree* inner = nullptr;
    // `sOnFirst` is called while the properties of the first tree are constructed.
    Tree::sOnFirst = [&](Tree& outer) {
        inner = Tree::Create(manager, "");
        EXPECT_EQ(GetDefaults(*inner), GetDefaults(outer));
        EXPECT_EQ(GetDefaults(*inner), GetDefaultsOfTrees());
    };
    Tree* outer = Tree::Create(manager, "");
    ASSERT_TRUE(inner);
    EXPECT_EQ(GetDefaults(*inner), GetDefaultsOfTrees());
    for (Tree* tree : {inner, outer}) EXPECT_EQ(tree->mHeight.Get(), 2);
    // The defaults exist until the last tree is destroyed.
    outer->Destroy();
    EXPECT_EQ(inner->mHeight.Get(), 2);
}
