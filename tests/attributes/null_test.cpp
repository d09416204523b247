/*
 * Checks which clones of a null follow later changes to their original.
 */
#include "zemfilesdk/attributes/null.h"

#include "tests/attributes/manager_fixture.h"

using namespace zemsdk_vq_infra;

using Null = ManagerFixture;

TEST_F(Null, ResetAffectsReferenceCloneButNotDeepClone)
{
    KZemNull* null = KZemNull::Create(manager, "null");
    // Both values differ from the defaults, 100 and `eCross`, so the checks after `Reset` can tell
    // copied values from inherited ones.
    null->Size.Set(5);
    null->Look.Set(KZemNull::eNone);
    const KZemNull* deep = null->TypedClone(nullptr, KZemObject::eDeepClone);
    const KZemNull* reference = null->TypedClone(nullptr, KZemObject::eReferenceClone);
    EXPECT_EQ(reference->Size.Get(), 5);

    // The reference clone still reads its values from the original.
    null->Reset();
    EXPECT_EQ(deep->Size.Get(), 5);
    EXPECT_EQ(deep->Look.Get(), KZemNull::eNone);
    EXPECT_EQ(reference->Size.Get(), 100);
    EXPECT_EQ(reference->Look.Get(), KZemNull::eCross);
}
