#include "zemfilesdk/io/thread_options_p.h"

#include <future>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr const char* kEmbedded = "Export|AdvOptGrp|Zem|EMBEDDED";

using ThreadOptions = ManagerFixture;

bool EmbedsMedia()
{
    return KZemIOSettings::IOSettingsRef().GetBoolProp(kEmbedded, false);
}

template <class Action>
auto InOtherThread(Action action)
{
    return std::async(std::launch::async, action).get();
}

}  // namespace

TEST_F(ThreadOptions, OnlyTheExportingThreadSeesTheDefaultsOfTheWriter)
{
    const TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemTexture::Create(scene, "wood")->SetFileName(folder.Write("wood.png", "the image").c_str());
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    exporter->SetFileFormat(formats.FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));

    KZemStreamOptions* options = exporter->GetExportOptions();
    EXPECT_TRUE(EmbedsMedia());
    EXPECT_FALSE(InOtherThread(EmbedsMedia));

    EXPECT_TRUE(InOtherThread([&] {
        return exporter->Initialize((folder / "scene.zem").c_str()) && exporter->Export(scene, options) &&
               EmbedsMedia();
    }));
    EXPECT_NE(folder.Read("scene.zem").find("the image"), std::string::npos);
    EXPECT_FALSE(EmbedsMedia());
    exporter->ReleaseExportOptions(options);
}

TEST_F(ThreadOptions, AnOptionThatTheHostSetsReplacesTheValueOfTheThread)
{
    constexpr const char* kSkipped = "Export|AdvOptGrp|Zem|Embedded_Skipped_Properties";
    KZemThreadOptions outer;
    outer.Set(kEmbedded, true);
    {
        KZemThreadOptions inner;
        inner.Set(kEmbedded, false);
        inner.SkipOnly({"thumbnail"});
        EXPECT_FALSE(EmbedsMedia());
        EXPECT_TRUE(KZemThreadOptions::FindSkipped());
        KZemIOSettings::IOSettingsRef().SetStringProp(kSkipped, "mine");
        EXPECT_FALSE(KZemThreadOptions::FindSkipped());
    }
    EXPECT_TRUE(EmbedsMedia());
    KZemIOSettings::IOSettingsRef().SetBoolProp(kEmbedded, false);
    EXPECT_FALSE(EmbedsMedia());
}
