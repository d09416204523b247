#include "zemfilesdk/animation/anim_stack.h"

#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/shading/images/thumbnail.h"

#include "tests/animation/animated_scene.h"

using namespace zemsdk_vq_infra;

using AnimStack = AnimatedScene;

TEST_F(AnimStack, ResetCopiesTimeSpansAndThumbnailFromTake)
{
    // `Reset` clears the description and the time spans. If it gets a take, it copies the time spans and the
    // thumbnail of the take.
    KZemThumbnail* const shown = KZemThumbnail::Create(scene, "");
    const KTimeSpan local(Seconds(1), Seconds(2));
    const KTimeSpan reference(Seconds(-3), Seconds(4));
    EXPECT_EQ(stack->mDescription.Get(), "");
    EXPECT_EQ(stack->GetLocalTimeSpan(), KTimeSpan());
    EXPECT_EQ(stack->GetReferenceTimeSpan(), KTimeSpan());
    EXPECT_EQ(stack->GetTakeThumbnail(), nullptr);

    KZemTakeInfo take;
    take.mDescription = "a walk";
    take.mLocalTimeSpan = local;
    take.mReferenceTimeSpan = reference;
    take.SetTakeThumbnail(shown);
    stack->mDescription.Set("mine");
    stack->Reset(&take);
    EXPECT_EQ(stack->mDescription.Get(), "");  // The description isn't copied.
    EXPECT_EQ(stack->GetLocalTimeSpan(), local);
    EXPECT_EQ(KZemGet<KTime>(stack->FindProperty("ReferenceStop")), Seconds(4));

    // Without a take, `Reset` clears the time spans, but keeps the thumbnail.
    stack->Reset();
    EXPECT_EQ(stack->GetLocalTimeSpan(), KTimeSpan());
    EXPECT_EQ(stack->GetReferenceTimeSpan(), KTimeSpan());
    EXPECT_EQ(stack->GetTakeThumbnail(), shown);
    // References to a destroyed thumbnail become null.
    shown->Destroy();
    EXPECT_EQ(stack->GetTakeThumbnail(), nullptr);
    EXPECT_EQ(take.GetTakeThumbnail(), nullptr);
}

TEST_F(AnimStack, AssignmentCopiesNameAndTimeSpanButNotLayers)
{
    // `stack` is called "Walk" and has two layers.
    KZemAnimStack* copy = KZemAnimStack::Create(scene, "copy");
    stack->SetLocalTimeSpan(KTimeSpan(Seconds(1), Seconds(2)));
    *copy = *stack;
    EXPECT_STREQ(copy->GetName(), "Walk");
    EXPECT_EQ(copy->GetLocalTimeSpan(), KTimeSpan(Seconds(1), Seconds(2)));
    EXPECT_EQ(copy->GetMemberCount(), 0);

    // Afterwards, the copy is independent of its original.
    copy->SetLocalTimeSpan(KTimeSpan(Seconds(5), Seconds(6)));
    EXPECT_EQ(stack->GetLocalTimeSpan(), KTimeSpan(Seconds(1), Seconds(2)));
    stack->Destroy();
    EXPECT_EQ(copy->GetLocalTimeSpan(), KTimeSpan(Seconds(5), Seconds(6)));
}

TEST_F(AnimStack, CopyOfTakeInfoKeepsLayersAfterOriginalLosesThem)
{
    KZemTakeInfo take;
    // These are the defaults of a new take info.
    EXPECT_TRUE(take.mSelected);
    EXPECT_EQ(take.mImportOffsetType, KZemTakeInfo::eImportOffsetRelative);
    take.mLayers.Add({"Base", 0});
    take.mLayers.Add({"Upper", 7});
    take.mCurrentLayer = 1;
    KZemTakeInfo copy = take;
    // Replace the layers of the original with those of a new take info, which has none.
    take.CopyLayers(KZemTakeInfo());
    EXPECT_EQ(take.mLayers.GetCount(), 0);
    EXPECT_EQ(take.mCurrentLayer, -1);
    ASSERT_EQ(copy.mLayers.GetCount(), 2);
    EXPECT_EQ(copy.mLayers[1].mName, "Upper");
    EXPECT_EQ(copy.mLayers[1].mId, 7);
    EXPECT_EQ(copy.mCurrentLayer, 1);
}
