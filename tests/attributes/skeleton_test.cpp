/*
 * Checks which values a skeleton accepts for each type, and that it tracks whether a value was set
 * separately from the value itself. A refused setter returns false and leaves the default. Clones
 * must take over both the values and the record of which were set.
 */
#include "zemfilesdk/attributes/skeleton.h"

#include "tests/attributes/manager_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

// The color that a skeleton reports while none has been set.
const KZemColor kGray(0.8, 0.8, 0.8, 1);
const KZemColor kBlue(0, 0, 1, 1);

class Skeleton : public ManagerFixture {
protected:
    KZemSkeleton* skeleton = KZemSkeleton::Create(manager, "joint");
};

// Gives the tests access to the assignment operator of `KZemSkeleton` through a using-declaration.
struct SkeletonAccess : KZemSkeleton {
    using KZemSkeleton::operator=;

    static void Assign(KZemSkeleton& to, const KZemSkeleton& from)
    {
        // The type of the pointer selects the base class's operator, not the one generated for
        // `SkeletonAccess`. It can therefore be applied to a plain `KZemSkeleton`.
        KZemSkeleton& (KZemSkeleton::*assign)(const KZemSkeleton&) = &SkeletonAccess::operator=;
        (to.*assign)(from);
    }
};

bool SavesColor(const KZemSkeleton& skeleton)
{
    return !skeleton.mColor.GetFlag(ZemPropertyFlags::eFlagNotSaved);
}

}  // namespace

TEST_F(Skeleton, LengthCanBeSetForLimbsAndColorForLimbsAndLimbNodes)
{
    // `name` and `flagCount` are the type name and the number of type flags in files. `length` and `color`
    // say whether these values can be set for the type.
    const struct {
        int type;
        const char* name;
        int flagCount;
        bool length, color;
    } cases[] = {
        // 3 is `eEffector`, which is saved as a root. 7 is an unknown type.
        {0, "Root", 3, false, false}, {1, "Limb", 1, true, true}, {2, "LimbNode", 1, false, true},
        {3, "Root", 3, false, false}, {7, "", 0, false, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        // All cases share one skeleton. Without this reset, the length 5 and the blue set for the
        // limb would still be there for the limb node, which expects a length of 1.
        skeleton->Reset();
        EXPECT_FALSE(SavesColor(*skeleton));
        EXPECT_FALSE(skeleton->GetSkeletonTypeIsSet());
        skeleton->SetSkeletonType(KZemSkeleton::ESkeletonType(c.type));
        EXPECT_TRUE(skeleton->GetSkeletonTypeIsSet());
        EXPECT_STREQ(skeleton->GetTypeName().Buffer(), c.name);
        EXPECT_EQ(skeleton->GetTypeFlags().GetCount(), c.flagCount);
        EXPECT_EQ(SavesColor(*skeleton), c.color);

        // Unlike length and color, the size is accepted for every type, even the unknown one.
        EXPECT_TRUE(skeleton->SetLimbNodeSize(3));
        EXPECT_EQ(skeleton->SetLimbLength(5), c.length);
        EXPECT_EQ(skeleton->GetLimbLengthIsSet(), c.length);
        EXPECT_EQ(skeleton->GetLimbLength(), c.length ? 5 : 1);
        EXPECT_EQ(skeleton->SetLimbNodeColor(kBlue), c.color);
        EXPECT_EQ(skeleton->GetLimbNodeColorIsSet(), c.color);
        EXPECT_EQ(skeleton->GetLimbNodeColor(), c.color ? kBlue : kGray);
    }
}

TEST_F(Skeleton, ClonesKeepValuesAndRememberWhichWereSet)
{
    skeleton->SetSkeletonType(KZemSkeleton::eLimb);
    // Writing to the property bypasses `SetLimbLength`, which records that the length was set. The
    // clones must therefore have the length 5 and still report it as not set.
    skeleton->LimbLength.Set(5);  // `GetLimbLengthIsSet` still returns false.
    skeleton->SetLimbNodeColor(kBlue);
    SkeletonAccess::Assign(*skeleton, *skeleton);  // Changes nothing.
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        SCOPED_TRACE(type);
        const KZemSkeleton* clone = skeleton->TypedClone(nullptr, type);
        EXPECT_STREQ(clone->GetName(), "");
        EXPECT_EQ(clone->GetSkeletonType(), KZemSkeleton::eLimb);
        EXPECT_EQ(clone->GetLimbLength(), 5);
        EXPECT_EQ(clone->GetLimbNodeColor(), kBlue);
        EXPECT_TRUE(SavesColor(*clone));
        EXPECT_TRUE(clone->GetLimbNodeColorIsSet());
        EXPECT_FALSE(clone->GetLimbLengthIsSet());
        EXPECT_FALSE(clone->GetLimbNodeSizeIsSet());
    }
}
