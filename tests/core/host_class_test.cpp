#include "zemfilesdk/zemsdk.h"

namespace sdk = zemsdk_vq_infra;

// A class of a host. The class is in the host's namespace, and has no row in the library's class table.
namespace garden {

class Tree : public sdk::KZemObject {
    KZEM_DECLARE_OBJECT(Tree);

public:
    static void Register(sdk::KZemSdkManager* manager)
    {
        ClassId = manager->Internal_RegisterZemClass(
            "Tree", sdk::KZemObject::ClassId, &sdk::KZemObjectBinding<Tree>::CreateFunction, "Plant", "Tree");
    }

    sdk::KZemTypedProperty<double> mHeight;

protected:
    bool ConstructProperties(bool forceSet) override
    {
        KZemObject::ConstructProperties(forceSet);
        const double height = 2;
        mHeight.FindOrCreate(mHeight, this, "Height", &height, forceSet);
        return true;
    }
};

KZEM_DEFINE_OBJECT(Tree);

Tree::Tree(sdk::KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

Tree::~Tree() = default;

}  // namespace garden

using garden::Tree;

TEST(HostClass, CanBeRegisteredWithSeveralManagers)
{
    // `Tree` is a class of the host. Each call of `Register` registers it with another manager, and assigns a
    // new id to `Tree::ClassId`.
    sdk::KZemSdkManager* first = sdk::KZemSdkManager::Create();
    Tree::Register(first);
    Tree* oak = Tree::Create(first, "oak");
    const sdk::KZemPropertyHandle* firstDefaults = Tree::ClassId.GetRootClassDefaultPropertyHandle();

    sdk::KZemSdkManager* second = sdk::KZemSdkManager::Create();
    Tree::Register(second);
    EXPECT_EQ(second->FindZemFileClass("Plant", "Tree"), Tree::ClassId);
    Tree* elm = Tree::Create(second, "elm");
    elm->mHeight.Set(5);

    // Each registration has its own default values. They are destroyed with the last object that uses them.
    oak->Destroy();
    EXPECT_FALSE(firstDefaults->Valid());
    EXPECT_EQ(Tree::ClassId.GetInstanceRef(), 1);  // The elm.
    EXPECT_EQ(Tree::Create(second, "ash")->mHeight.Get(), 2);

    // Destroying the first manager doesn't affect the trees of the second.
    first->Destroy();
    EXPECT_EQ(elm->mHeight.Get(), 5);
    second->Destroy();
}
