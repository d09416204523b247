#include "zemfilesdk/io/format_stream_options.h"

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/property/typed_property.h"

using namespace zemsdk_vq_infra;

namespace {

using FormatStreamOptions = ManagerFixture;

struct AsfScene : KZemAsfSceneInterface {
    void Destroy() override { ADD_FAILURE() << "The options must not destroy the scene."; }
};

int CountOptions(const KZemObject& options)
{
    int count = 0;
    for (KZemProperty p = options.GetFirstProperty(); p.IsValid(); p = options.GetNextProperty(p)) ++count;
    return count;
}

TEST_F(FormatStreamOptions, CloneCreatesDeepClonesButNoReferenceClones)
{
    // The end of the class name, and the number of options that an object of this class contains.
    const std::pair<const char*, int> cases[] = {
        {"MotionReader", 19}, {"MotionWriter", 16}, {"wxsReader", 0},     {"wxsWriter", 0},
        {"HrlReader", 0},     {"HrlWriter", 0},     {"ObjReader", 0},     {"ObjWriter", 0},
        {"ColladaReader", 0}, {"ColladaWriter", 0}, {"QVDDataReader", 0}, {"QVDDataWriter", 0},
    };
    KZemObject* container = KZemObject::Create(manager, "");
    for (const auto& [name, count] : cases) {
        const kZemClassId classId = manager->FindClass(KString("KZemStreamOptions") + name);
        const auto* options = KZemCheckedCast<KZemStreamOptions>(manager->CreateClass(classId, name));
        ASSERT_TRUE(options) << name;
        EXPECT_EQ(options->Clone(container, KZemObject::eReferenceClone), nullptr) << name;
        const KZemObject* clone = options->Clone(container, KZemObject::eDeepClone);
        ASSERT_TRUE(clone) << name;
        EXPECT_TRUE(clone->GetClassId() == classId) << name;
        EXPECT_TRUE(container->IsConnectedSrcObject(clone)) << name;
        EXPECT_EQ(CountOptions(*clone), count) << name;
    }
}

TEST_F(FormatStreamOptions, SetTimeModeAlsoSetsFrameRate)
{
    // `custom` is the second argument of `SetTimeMode`: a frame rate that is used only with `eRateDefault`.
    // If it is 0, the global frame rate is used. If one of the time modes has this frame rate, `SetTimeMode`
    // selects that mode.
    const struct {
        KTime::ETimeMode mode;
        double custom;
        KTime::ETimeMode expectedMode;
        double rate;
    } cases[] = {
        {KTime::eRate25, 12.0, KTime::eRate25, 25.0},
        {KTime::eRateDefault, 24.0, KTime::eRate24, 24.0},
        {KTime::eRateDefault, 7.0, KTime::eRateDefault, 7.0},
        {KTime::eRateDefault, 0.0, KTime::GetGlobalTimeMode(), KTime::GetFrameRate(KTime::eRateDefault)},
    };
    auto* options = KZemStreamOptionsMotionReader::Create(manager, "");
    for (const auto& c : cases) {
        options->SetTimeMode(c.mode, c.custom);
        EXPECT_EQ(options->GetTimeMode(), c.expectedMode);
        EXPECT_EQ(options->GetFrameRate(), c.rate);
        EXPECT_NEAR(options->GetFramePeriod().GetSecondDouble(), 1 / c.rate, 1e-9);
    }
    // Without a frame rate, the period is 0.
    options->SetTimeMode(KTime::eRateDefault, 7.0);
    KZemTypedProperty<double>(options->GetOption("FRAME RATE")).Set(0.0);
    EXPECT_EQ(options->GetFramePeriod().Get(), 0);
}

TEST_F(FormatStreamOptions, ClonedMotionOptionsKeepValuesWhenOriginalIsReset)
{
    AsfScene scene;
    auto* options = KZemStreamOptionsMotionWriter::Create(manager, "");
    options->SetASFScene(&scene, true);
    options->SetTimeMode(KTime::eRate24);
    options->SetFrameCount(12);
    options->SetStart(KTime(5));
    const auto* clone = options->TypedClone(nullptr, KZemObject::eDeepClone);
    options->Reset();

    EXPECT_EQ(clone->GetASFScene(), &scene);
    EXPECT_TRUE(KZemGet<bool>(clone->GetOption("ASF SCENE OWNED")));
    EXPECT_EQ(clone->GetTimeMode(), KTime::eRate24);
    EXPECT_EQ(clone->GetFrameCount(), 12);
    EXPECT_EQ(clone->GetStart().Get(), 5);
    // The reset options have the same values as new ones.
    for (const auto* fresh : {options, KZemStreamOptionsMotionWriter::Create(manager, "")}) {
        EXPECT_EQ(fresh->GetASFScene(), nullptr);
        EXPECT_FALSE(KZemGet<bool>(fresh->GetOption("ASF SCENE OWNED")));
        EXPECT_EQ(fresh->GetTimeMode(), KTime::GetGlobalTimeMode());
        EXPECT_EQ(fresh->GetFrameRate(), KTime::GetFrameRate(KTime::eRateDefault));
        EXPECT_EQ(fresh->GetFrameCount(), 0);
        EXPECT_STREQ(fresh->GetOption("START").GetLabel(), "Motion Writer Start Time");
    }
}

TEST_F(FormatStreamOptions, EffectOfResetDependsOnFormat)
{
    // Creates an option with the value `before`, and returns its value after `Reset`.
    const auto afterReset = [](KZemStreamOptions* options, bool before) {
        KZemTypedProperty<bool> option(KZemProperty::Create(options, "On", DTBool));
        option.Set(before);
        options->Reset();
        return option.Get();
    };
    // HRL keeps the value of the option, OBJ turns the option off, and packages of asset libraries turn it
    // on.
    EXPECT_TRUE(afterReset(KZemStreamOptionsHrlReader::Create(manager, ""), true));
    EXPECT_FALSE(afterReset(KZemStreamOptionsObjWriter::Create(manager, ""), true));
    EXPECT_TRUE(afterReset(KZemStreamOptionsQVDDataWriter::Create(manager, ""), false));
    // New options are reset too. For Collada, this sets the frame rate.
    EXPECT_EQ(KZemStreamOptionsColladaWriter::Create(manager, "")->mFrameRate, KTime::eRate30);
}

}  // namespace
