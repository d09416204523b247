#include "tests/zemioplugins/native/record_fixture.h"
#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/zemioplugins/native/animation_records_p.h"

namespace zemsdk_vq_infra {
namespace {

using AnimationRecords = RecordFixture;

TEST_F(AnimationRecords, AnimCurveKeepsKeysAndValuesAfterWriteAndRead)
{
    KZemAnimCurveKFCurve* curve = KZemAnimCurveKFCurve::Create(manager, "");
    curve->KeySet(0, KTime(0), 1, KFCURVE_INTERP_CUBIC, KFCURVE_TAN_USER, 2, -1);
    curve->KeySet(1, KTime(40000000000), 5, KFCURVE_INTERP_LINEAR, 0);
    for (const bool binary : {false, true}) {
        KZemAnimCurveKFCurve* read = KZemAnimCurveKFCurve::Create(manager, "");
        Load(Store(binary, [&](KZem& file) { native::WriteAnimCurve(file, *curve, writer); }),
             [&](KZem& file) { native::ReadAnimCurve(file, *read, reader); });
        EXPECT_EQ(read->KeyGetCount(), 2);
        // Compare a value between the two keys.
        EXPECT_EQ(read->Evaluate(KTime(10000000000)), curve->Evaluate(KTime(10000000000)));
    }
}

TEST_F(AnimationRecords, ReadAnimCurveIgnoresDamagedKeysAndKeepsEarlierError)
{
    // The last error of the file must be the same before and after `ReadAnimCurve`.
    for (const int earlier : {KZem::eNoError, KZem::eFileCorrupted, KZem::eReadError}) {
        KZemAnimCurveKFCurve* curve = KZemAnimCurveKFCurve::Create(manager, "");
        // According to "KeyCount", there should be a second key.
        const int error = LoadText("Default: 0\nKeyVer: 4005\nKeyCount: 2\nKey: 0,1,L", [&](KZem& file) {
            file.GetError().SetLastError(earlier, "earlier");
            native::ReadAnimCurve(file, *curve, reader);
            EXPECT_STREQ(file.GetLastErrorString(), "earlier");
        });
        EXPECT_EQ(error, earlier);
        EXPECT_EQ(curve->KeyGetCount(), 1);
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
