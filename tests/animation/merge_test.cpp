#include "zemfilesdk/animation/merge.h"

#include <gtest/gtest.h>

#include "tests/animation/curve_node_helpers.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int64_t kStep = KTime::kSecondTicks / 120;
constexpr uint32_t kHold = KFCURVE_CONST_HOLD, kNext = KFCURVE_CONST_NEXT;

/// The times of keys, in steps of 1/120 second, with their constant modes.
using Steps = std::vector<std::pair<double, uint32_t>>;

KTime ToTime(double steps)
{
    return KTime(int64_t(steps * kStep));
}

void Refine(KFCurveNode& node, KFCurveNode& reference, int subdivisions, bool syncChannels)
{
    KFCURVE_IncreaseFidelity(&node, &reference, 0.25, subdivisions, true, KTime(kStep), 1.0, syncChannels);
}

}  // namespace

TEST(ConstantCurveMerge, CreatesKeysAtKeyTimesOfAllLayers)
{
    // Merges the layers `base` and `layer` from the time `start` to the time 200. All times are in steps of
    // 1/120 second. The curve keeps the value of a key with `kHold` until the next key. Right after a key
    // with `kNext`, it already has the value of the next key.
    const struct {
        const char* name;
        Steps base, layer;
        double start;
        Steps merged;
    } cases[] = {
        {"all kNext", {{0, kNext}, {120, kNext}}, {{0, kNext}, {120, kNext}}, 0, {{0, kNext}, {120, kNext}}},
        {"all kHold", {{0, kHold}}, {{60, kHold}}, 0, {{0, kHold}, {60, kHold}}},
        // A single key can't hold its value and show the next one, so a second key follows.
        {"kHold and kNext at the same time",
         {{0, kHold}},
         {{0, kNext}, {60, kHold}},
         0,
         {{0, kHold}, {1, kHold}, {60, kHold}}},
        {"key at the start", {{0, kHold}, {60, kHold}}, {{300, kHold}}, 60, {{60, kHold}}},
        // A second key usually follows after one step. Here, the next key is only one step away, so the
        // second key is halfway to it.
        {"keys one step apart",
         {{0, kNext}, {2, kHold}},
         {{1, kHold}},
         0,
         {{0, kHold}, {0.5, kHold}, {1, kHold}, {2, kHold}}},
    };
    for (const auto& c : cases) {
        const NodePtr source = MakeNode(KDataTypeNumber::DataType),
                      merged = MakeNode(KDataTypeNumber::DataType);
        float value = 1;
        for (const int id : {0, 1}) {
            for (const auto& [steps, mode] : id == 0 ? c.base : c.layer) {
                KFCurveKey key;
                key.Set(ToTime(steps), value *= 2, KFCURVE_INTERP_CONSTANT, mode);
                source->GetCorrectLayer(id, true)->FCurveGet()->KeyAdd(ToTime(steps), key);
            }
        }
        KFCURVE_ConstantCurveMerge(merged.get(), source.get(), ToTime(c.start), ToTime(200));

        const KFCurve& curve = *merged->FCurveGet();
        Steps steps;
        for (int i = 0; i < curve.KeyGetCount(); ++i)
            steps.emplace_back(double(curve.KeyGetTime(i).Get()) / kStep, curve.KeyGetConstantMode(i));
        EXPECT_EQ(steps, c.merged) << c.name;
        // The merged curve has the same values as the layers.
        for (double at = c.start + 1.1; at < 200; at += 0.25)
            EXPECT_EQ(Evaluate(*merged, at / 120), Evaluate(*source, at / 120)) << c.name << ", at " << at;
    }
}

TEST(IncreaseFidelity, AddsKeysWhereCurveDiffersFromReference)
{
    // `Refine` adds keys to the curves of `node` where they differ from those of `reference` by more than
    // 0.25. In the middle, the Y curves differ by `hump`, and the Z curves by 0.1. With `syncChannels`, the Z
    // curve also gets keys at the times of new Y keys. `steps` is the length of the curves, in steps of 1/120
    // second.
    const struct {
        const char* name;
        double steps;
        float hump;
        bool syncChannels;
        bool isRefined;
    } cases[] = {
        {"large hump", 120, 10, false, true},
        {"large hump, synchronized", 120, 10, true, true},
        {"small hump", 120, 0.2f, true, false},  // Within the tolerance of 0.25.
        {"short curves", 2, 10, true, false},    // Keys would be only one step apart.
    };
    for (const auto& c : cases) {
        KDataType* type = KDataTypeLclTranslation::DataType;
        const NodePtr node = MakeNode(type), reference = MakeNode(type);
        for (const double part : {0.0, 0.5, 1.0}) {
            const double values[] = {0, part == 0.5 ? c.hump : 0, part == 0.5 ? 0.1 : 0};
            reference->KeyAppend(ToTime(c.steps * part), values);
            if (part != 0.5) node->KeyAppend(ToTime(c.steps * part), values);
        }
        Refine(*node, *reference, 2, c.syncChannels);
        const KTime middle = ToTime(c.steps / 2);
        EXPECT_EQ(node->Get(1)->KeyGetCount() > 2, c.isRefined) << c.name;
        EXPECT_EQ(node->Get(1)->FCurveGet()->Evaluate(middle), c.isRefined ? c.hump : 0) << c.name;
        const bool isSynced = c.isRefined && c.syncChannels;
        EXPECT_EQ(node->Get(2)->KeyGetCount(), isSynced ? node->Get(1)->KeyGetCount() : 2) << c.name;
        EXPECT_EQ(node->Get(2)->FCurveGet()->Evaluate(middle), isSynced ? 0.1f : 0) << c.name;
    }
}

TEST(IncreaseFidelity, LongAndShortCurvesGetSameKeys)
{
    // `Refine` inserts new keys in a faster way if a curve has more than 500 keys. The result must be the
    // same as for a copy of the first 100 seconds, which has fewer keys.
    for (const int subdivisions : {2, 3}) {
        KDataType* type = KDataTypeLclTranslation::DataType;
        const NodePtr longNode = MakeNode(type), reference = MakeNode(type);
        CurveMaker maker(3);
        for (int i = 0; i < 3; ++i) {
            for (int key = 0; key < 600; ++key) {
                maker.AddAnyKey(*longNode->Get(i)->FCurveGet(), true);
                maker.AddKey(*reference->Get(i)->FCurveGet(), KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER);
            }
        }
        const NodePtr shortNode(longNode->Copy(Seconds(0), Seconds(100)));
        const bool syncChannels = subdivisions == 2;
        Refine(*longNode, *reference, subdivisions, syncChannels);
        Refine(*shortNode, *reference, subdivisions, syncChannels);
        for (int i = 0; i < 3; ++i) {
            const KFCurve &got = *longNode->Get(i)->FCurveGet(), &expected = *shortNode->Get(i)->FCurveGet();
            EXPECT_GT(got.KeyGetCount(), 1200);
            for (int key = 0; expected.KeyGetTime(key) < Seconds(70); ++key) {
                ASSERT_EQ(got.KeyGetTime(key), expected.KeyGetTime(key));
                ASSERT_EQ(got.KeyGetValue(key), expected.KeyGetValue(key));
                ASSERT_EQ(got.KeyGetLeftDerivative(key), expected.KeyGetLeftDerivative(key));
                ASSERT_EQ(got.KeyGetRightDerivative(key), expected.KeyGetRightDerivative(key));
            }
        }
    }
}
