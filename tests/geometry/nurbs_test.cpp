#include <gmock/gmock.h>

#include <climits>
#include <cmath>

#include "tests/attributes/manager_fixture.h"
#include "tests/geometry/element_helpers.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;
using element_helpers::ByteStream;
using testing::ElementsAre;

namespace {

template <class T>
class NurbsGrid : public ManagerFixture {
protected:
    T* surface = T::Create(manager, "Hull");
};
using NurbsClasses = testing::Types<KZemNurb, KZemNurbsSurface>;
TYPED_TEST_SUITE(NurbsGrid, NurbsClasses);

TYPED_TEST(NurbsGrid, KnotAndSpanCountsDependOnNurbType)
{
    TypeParam& s = *this->surface;
    EXPECT_EQ(s.GetUKnotVector(), nullptr);
    EXPECT_EQ(s.GetUSpanCount(), -1);
    s.SetOrder(4, 2);
    // For each type in U: the expected numbers of knots and spans for 6 control points and order 4.
    const int cases[][3] = {
        {TypeParam::ePeriodic, 13, 6}, {TypeParam::eClosed, 11, 4}, {TypeParam::eOpen, 10, 3}};
    for (const auto& [form, knots, spans] : cases) {
        s.InitControlPoints(6, typename TypeParam::ENurbType(form), 3, TypeParam::eOpen);
        // V is always open, and has 3 control points and order 2.
        EXPECT_THAT((std::vector{s.GetUKnotCount(), s.GetUSpanCount(), s.GetVKnotCount(), s.GetVSpanCount()}),
                    ElementsAre(knots, spans, 5, 2));
        // `InitControlPoints` sets all knots to 0.
        EXPECT_EQ(std::exchange(s.GetUKnotVector()[1], 5), 0);
    }
    // With this order, there would be too many knots.
    s.SetOrder(INT_MAX, 2);
    EXPECT_EQ(s.GetUKnotVector(), nullptr);
}

TYPED_TEST(NurbsGrid, InitControlPointsWithInvalidCountsCreatesEmptyGrid)
{
    TypeParam& s = *this->surface;
    for (const auto& [u, v] : {std::pair(-2, -2), {3, -1}, {65536, 65536}}) {
        s.InitControlPoints(2, TypeParam::eOpen, 2, TypeParam::eOpen);
        s.InitControlPoints(u, TypeParam::eOpen, v, TypeParam::eOpen);
        EXPECT_THAT((std::vector{s.GetUCount(), s.GetVCount(), s.GetControlPointsCount()}),
                    ElementsAre(0, 0, 0));
    }
}

TYPED_TEST(NurbsGrid, ClonesKeepSettingsAndHaveTheirOwnKnots)
{
    TypeParam& s = *this->surface;
    s.SetOrder(1, 2);
    s.SetStep(5, 6);
    s.SetApplyFlipLinks(true);
    s.InitControlPoints(2, TypeParam::eOpen, 3, TypeParam::ePeriodic);
    s.GetControlPoints()[5].Set(1, 2, 3, 4);
    std::fill_n(s.GetUKnotVector(), 3, 8);
    // The higher order needs two more knots, which are 0.
    s.SetOrder(3, 2);
    EXPECT_EQ(s.TypedClone(nullptr, KZemObject::eNoClone), nullptr);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        const TypeParam* clone = s.TypedClone(nullptr, type);
        double* knots = clone->GetUKnotVector();
        EXPECT_THAT(std::vector(knots, knots + clone->GetUKnotCount()), ElementsAre(8, 8, 8, 0, 0));
        // This must not change the knots of the original, from which the next clone is made.
        knots[0] = 1;
        EXPECT_EQ(clone->GetNurbVType(), TypeParam::ePeriodic);
        EXPECT_EQ(clone->GetVStep(), 6);
        EXPECT_TRUE(clone->GetApplyFlip());
        EXPECT_EQ(clone->GetControlPoints()[5].w, 4);
    }
}

using Nurbs = ManagerFixture;

TEST_F(Nurbs, KnotMultiplicitiesAreOneByDefaultAndCopiedByClone)
{
    KZemNurb* nurb = KZemNurb::Create(manager, "");
    nurb->InitControlPoints(3, KZemNurb::eOpen, 2, KZemNurb::ePeriodic);
    nurb->GetUMultiplicityVector()[1] = 4;
    const int* copied = nurb->TypedClone(nullptr, KZemObject::eDeepClone)->GetUMultiplicityVector();
    // Reset the multiplicities of the original. The clone keeps its own.
    nurb->InitControlPoints(3, KZemNurb::eOpen, 2, KZemNurb::ePeriodic);
    EXPECT_THAT(std::vector(copied, copied + 3), ElementsAre(1, 4, 1));
    EXPECT_EQ(nurb->GetUMultiplicityVector()[1], 1);
}

TEST_F(Nurbs, AssignmentReplacesCurvesOnSurfaceWithCopies)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNurbsSurface* surface = KZemNurbsSurface::Create(scene, "");
    KZemNode* node = KZemNode::Create(scene, "Seam");
    node->SetNodeAttribute(KZemNurbsCurve::Create(scene, ""));
    node->GetNurbsCurve()->SetOrder(3);
    node->mQuaternionInterpolate.Set(true);
    surface->AddCurveOnSurface(node);
    surface->AddCurveOnSurface(node);
    // The second call of `AddCurveOnSurface` does nothing.
    EXPECT_EQ(scene->GetCurveOnSurfaceCount(), 1);

    KZemNurbsSurface* copy = KZemNurbsSurface::Create(manager, "");
    copy->AddCurveOnSurface(KZemNode::Create(manager, "Old"));
    // The assignment replaces the old curve.
    *copy = *surface;
    ASSERT_EQ(copy->GetCurveOnSurfaceCount(), 1);
    // The copy has its own node instead of the original one.
    EXPECT_FALSE(copy->RemoveCurveOnSurface(node));
    EXPECT_TRUE(surface->RemoveCurveOnSurface(node));
    EXPECT_EQ(surface->GetCurveOnSurface(0), nullptr);
    scene->Destroy();

    // The copied node still exists after the scene of the original was destroyed.
    const KZemNode* copied = copy->GetCurveOnSurface(0);
    EXPECT_STREQ(copied->GetName(), "Seam");
    EXPECT_TRUE(copied->mQuaternionInterpolate.Get());
    ASSERT_NE(copied->GetNurbsCurve(), nullptr);
    EXPECT_EQ(copied->GetNurbsCurve()->GetOrder(), 3);
}

TEST_F(Nurbs, SurfaceThatIsItsOwnCurveCanBeCloned)
{
    // The node of the curve has the surface itself as its attribute. Cloning the surface also copies this
    // node, which must not lead to an endless recursion.
    KZemNurbsSurface* surface = KZemNurbsSurface::Create(manager, "");
    KZemNode* node = KZemNode::Create(manager, "");
    node->SetNodeAttribute(surface);
    surface->AddCurveOnSurface(node);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(surface->TypedClone(nullptr, KZemObject::eDeepClone)->GetCurveOnSurfaceCount(), 1);
    }
}

TEST_F(Nurbs, IsBezierChecksKnotsAndIsRationalChecksWeights)
{
    KZemNurbsCurve* curve = KZemNurbsCurve::Create(manager, "")->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_EQ(curve->GetKnotVector(), nullptr);
    // A curve without control points.
    EXPECT_FALSE(curve->IsBezier() || curve->FullMultiplicity() || curve->IsRational());
    // A curve consists of Bezier segments if the knots between the first and the last one form groups of
    // equal values, and the size of each group is the order minus 1.
    //
    // `isFull` is the expected result of `FullMultiplicity`: whether the first k knots are equal, and also
    // the last k - 1 knots, where k is the order.
    const struct {
        int order;
        std::vector<double> knots;
        bool isBezier, isFull;
    } cases[] = {
        {4, {0, 0, 0, 0, 1, 1, 1, 2, 2, 2, 2}, true, true},
        {4, {0, 0, 0, 0, 1, 2, 2, 2, 2}, false, true},
        {3, {0, 0, 0, 1, 2, 2}, false, true},
        {3, {0, 0, 1, 2, 2, 2}, false, false},
        {3, {0, 0, 0, 1, 1, 2}, true, false},
        {3, {NAN, NAN, NAN, 1, 1, 1}, false, false},
        {1, {0, 1, 2}, false, true},
    };
    for (const auto& c : cases) {
        curve->SetOrder(c.order);
        curve->InitControlPoints(int(c.knots.size()) - c.order, KZemNurbsCurve::eOpen);
        std::copy(c.knots.begin(), c.knots.end(), curve->GetKnotVector());
        const KZemNurbsCurve* clone = curve->TypedClone(nullptr, KZemObject::eReferenceClone);
        EXPECT_EQ(clone->IsBezier(), c.isBezier) << &c - cases;
        EXPECT_EQ(clone->FullMultiplicity(), c.isFull) << &c - cases;
    }
    curve->GetControlPoints()[0].w = 1;
    // A curve is rational if a weight differs from 1 by more than 1e-6.
    for (const auto& [weight, isRational] : {std::pair(1 + 9e-7, false), {1.1, true}, {NAN, true}}) {
        curve->GetControlPoints()[1].w = weight;
        EXPECT_EQ(curve->IsRational(), isRational) << weight;
    }
}

TEST_F(Nurbs, PatchContentIsRestoredExceptClosedFlags)
{
    KZemPatch* patch = KZemPatch::Create(manager, "");
    patch->InitControlPoints(4, KZemPatch::eBezier, 7, KZemPatch::eBSpline);
    patch->SetStep(5, 6);
    patch->SetClosed(true, true);
    patch->SetUCapped(true, false);
    patch->SetVCapped(false, true);
    patch = patch->TypedClone(nullptr, KZemObject::eDeepClone);
    EXPECT_TRUE(patch->GetVClosed());
    ByteStream stream;
    ASSERT_TRUE(patch->ContentWriteTo(stream));
    int32_t words[9];
    std::memcpy(words, stream.bytes.data(), sizeof(words));
    // The types, counts and steps in U and V, the four caps, the surface mode and the number of control
    // points.
    EXPECT_THAT(words, ElementsAre(0, 3, 4, 7, 5, 6, 0x01000001, 4, 28));

    KZemPatch* loaded = KZemPatch::Create(manager, "");
    ASSERT_TRUE(loaded->ContentReadFrom(stream));
    // The flags that `SetClosed` sets aren't part of the content.
    EXPECT_FALSE(loaded->GetUClosed());
    ByteStream again;
    ASSERT_TRUE(loaded->ContentWriteTo(again));
    EXPECT_EQ(again.bytes, stream.bytes);

    // Both functions fail if the stream is too short.
    for (size_t size = 0; size < 40; ++size) {
        ByteStream cut;
        cut.room = size;
        EXPECT_FALSE(patch->ContentWriteTo(cut)) << size;
        EXPECT_FALSE(loaded->ContentReadFrom(cut)) << size;
    }
    // The count in U is now too large.
    again.bytes[11] = '\x7f';
    EXPECT_FALSE(loaded->ContentReadFrom(again));
    EXPECT_EQ(loaded->GetUCount(), 0);
}

TEST_F(Nurbs, NodeGettersFindSurfacesAndCurvesAmongItsAttributes)
{
    // Each getter, such as `GetPatch`, returns the attribute of its class.
    KZemNode* node = KZemNode::Create(manager, "");
    EXPECT_EQ(node->GetPatch(), nullptr);
    const std::vector<KZemNodeAttribute*> kinds = {
        KZemNurb::Create(manager, ""), KZemNurbsSurface::Create(manager, ""),
        KZemNurbsCurve::Create(manager, ""), KZemPatch::Create(manager, "")};
    for (KZemNodeAttribute* kind : kinds) node->AddNodeAttribute(kind);
    EXPECT_THAT(kinds, ElementsAre(node->GetNurb(), node->GetNurbsSurface(), node->GetNurbsCurve(),
                                   node->GetPatch()));
}

}  // namespace
