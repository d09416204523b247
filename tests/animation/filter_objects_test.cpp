#include "zemfilesdk/animation/filter_objects.h"

#include "tests/animation/filter_helpers.h"
#include "tests/animation/transform_node.h"
#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

class FilterObjects : public ObjectFixture {
protected:
    /// Applies a filter object and a plain filter to copies of the same node, and compares the keys.
    /// `configure` sets the same options in both. `path` is the channel to filter, or null for the whole
    /// node.
    template <class Object, class Filter, class Configure>
    void ExpectTheSameKeys(const char* path, Configure configure)
    {
        CurveMaker maker(3);
        TransformNode old;
        for (KFCurve* curve : old.curves) AddRandomKeys(maker, *curve, 12);
        for (int c = 3; c < 6; ++c) old.curves[c]->KeyScaleValueAndTangeant(false, 40);
        old.curves[0]->KeyClear();
        AddKeys(*old.curves[0], {{0, 1.0f}, {3, 2.0f}, {4, 1.0f}, {5, 2.0f}, {6, 1.0f}, {12, 2.0f}});
        const TransformNode byObject(old), byFilter(old);
        const auto run = [&](auto& filter, const TransformNode& t) {
            configure(filter);
            filter.SetStartTime(Seconds(2.5));
            filter.SetStopTime(Seconds(9));
            return filter.Apply(path ? *t.node->FindRecursive(path) : *t.node, true);
        };

        Object* const object = Object::Create(manager, "mine");
        ASSERT_NE(object, nullptr);
        Filter filter;
        SCOPED_TRACE(filter.GetName());
        EXPECT_EQ(run(*object, byObject), run(filter, byFilter));
        bool hasChanged = false;
        for (int c = 0; c < 9; ++c) {
            EXPECT_TRUE(HaveSameKeys(*byObject.curves[c], *byFilter.curves[c])) << c;
            hasChanged |= !HaveSameKeys(*byObject.curves[c], *old.curves[c]);
        }
        EXPECT_TRUE(hasChanged);

        KZemKFCurveFilters* const base = KZemCheckedCast<KZemKFCurveFilters>(object);
        ASSERT_NE(base, nullptr);
        EXPECT_STREQ(base->GetName(), filter.GetName());
        EXPECT_STREQ(base->KZemObject::GetName(), "mine");
        EXPECT_EQ(base->GetStartKey(*old.curves[0]), filter.GetStartKey(*old.curves[0]));
        EXPECT_EQ(base->GetStopKey(*old.curves[0]), filter.GetStopKey(*old.curves[0]));
        base->Reset();
        EXPECT_EQ(base->GetStartTime(), KFCURVE_MINUS_INFINITE_TIME);
        EXPECT_EQ(base->GetStopTime(), KFCURVE_INFINITE_TIME);
        EXPECT_EQ(object->TypedClone(nullptr, KZemObject::eDeepClone), nullptr);
        object->Destroy();
    }
};

}  // namespace

TEST_F(FilterObjects, ProduceSameKeysAsPlainFilters)
{
    // Each `KZemKFCurveFilter...` class is an object of an SDK manager that contains a plain filter, a
    // `KFCurveFilter...`. With the same settings, both must change copies of a node in the same way. "R" is
    // the rotation of the node, and null means the whole node.
    ExpectTheSameKeys<KZemKFCurveFilterConstantKeyReducer, KFCurveFilterConstantKeyReducer>(
        nullptr, [](auto& f) {
            f.SetTranslationThreshold(30);
            f.SetKeepFirstAndLastKeys(true);
        });
    ExpectTheSameKeys<KZemKFCurveFilterMatrixConverter, KFCurveFilterMatrixConverter>(nullptr, [](auto& f) {
        KZemXMatrix pivot;
        pivot.SetT(KZemVector4(1, 2, 3));
        f.SetSourceMatrix(KFCurveFilterMatrixConverter::eRotationPivot, pivot);
        f.SetDestMatrix(KFCurveFilterMatrixConverter::eScalingPivot, pivot);
        f.SetSrcRotateOrder(2);
        f.SetDestRotateOrder(8);
        f.SetResamplingPeriod(Seconds(0.25));
    });
    ExpectTheSameKeys<KZemKFCurveFilterResample, KFCurveFilterResample>(nullptr, [](auto& f) {
        f.SetPeriodTime(Seconds(0.25));
        f.SetIntelligentMode(true);
    });
    ExpectTheSameKeys<KZemKFCurveFilterTSS, KFCurveFilterTimeShiftAndScale>(nullptr, [](auto& f) {
        f.SetShift(Seconds(2));
        f.SetScale(0.5);
    });
    ExpectTheSameKeys<KZemKFCurveFilterUnroll, KFCurveFilterUnroll>("R", [](auto& f) {
        f.SetTestForPath(true);
        f.SetQualityTolerance(0.5);
    });
}

TEST_F(FilterObjects, BaseClassReportsErrorsOnlyThroughGetError)
{
    // The converter fails because it needs nine curves. `GetLastErrorID` and `GetLastErrorString` return this
    // error only if they are called on the derived class.
    KZemKFCurveFilterMatrixConverter* const object = KZemKFCurveFilterMatrixConverter::Create(manager, "");
    KZemKFCurveFilters* const base = object;
    KFCurve curve;
    EXPECT_FALSE(base->Apply(curve));
    EXPECT_EQ(object->GetLastErrorID(), 2);
    EXPECT_STREQ(object->GetLastErrorString(), "MatrixConverter, invalid apply method.");
    EXPECT_EQ(base->GetError().GetLastErrorID(), 2);
    EXPECT_EQ(base->GetLastErrorID(), -1);
    EXPECT_EQ(base->GetLastErrorString(), nullptr);
}

TEST_F(FilterObjects, ObjectWithoutFilterDoesNothing)
{
    // Only derived classes have a filter.
    KZemKFCurveFilters* const object = KZemKFCurveFilters::Create(manager, "plain");
    KFCurve curve;
    // Without a filter, there is no time span to set. Both getters then return a reference to the same time,
    // 0.
    object->SetStartTime(Seconds(1));
    EXPECT_EQ(&object->GetStartTime(), &object->GetStopTime());
    EXPECT_EQ(object->GetStartTime(), KTime(0));
    EXPECT_EQ(object->GetName(), nullptr);
    EXPECT_FALSE(object->NeedApply(curve));
    EXPECT_FALSE(object->Apply(curve));
    EXPECT_EQ(object->GetError().GetLastErrorID(), -1);
}
