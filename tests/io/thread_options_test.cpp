#include "zemfilesdk/io/thread_options_p.h"

#include <future>
#include <set>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/stream_options.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/io_settings_p.h"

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

TEST_F(ThreadOptions, WriterDefaultsApplyToOneThreadIfThereAreSeveralManagers)
{
    // A writer can have its own defaults for export options that the host hasn't set. `EmbedsMedia` returns
    // the value of such an option in the thread that calls it.
    const TemporaryFolder folder;
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemTexture::Create(scene, "wood")->SetFileName(folder.Write("wood.png", "the image").c_str());
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    exporter->SetFileFormat(formats.FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));

    // `GetExportOptions` applies the defaults of the writer, which embeds media. If there are several
    // managers, these defaults apply only to a single thread.
    KZemStreamOptions* options = exporter->GetExportOptions();
    KZemSdkManager* second = KZemSdkManager::Create();
    EXPECT_TRUE(EmbedsMedia());
    EXPECT_FALSE(InOtherThread(EmbedsMedia));

    // Another thread exports the scene with these options.
    EXPECT_TRUE(InOtherThread([&] {
        return exporter->Initialize((folder / "scene.zem").c_str()) && exporter->Export(scene, options) &&
               EmbedsMedia();
    }));
    EXPECT_NE(folder.Read("scene.zem").find("the image"), std::string::npos);
    // The defaults now belong to the thread that has exported the scene.
    EXPECT_FALSE(EmbedsMedia());
    exporter->ReleaseExportOptions(options);
    second->Destroy();
}

TEST_F(ThreadOptions, SettingsContainWriterDefaultsUntilExportOptionsAreReleased)
{
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    const KZemProperty embedded = settings.GetProperty(kEmbedded);
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));
    for (const bool isSetByHost : {false, true}) {
        // By default, the writer embeds media, but the host's setting is false. `GetExportOptions` stores the
        // default of the writer in the settings. Since there is only one manager, it applies to all threads.
        KZemStreamOptions* options = exporter->GetExportOptions();
        EXPECT_TRUE(KZemGet<bool>(embedded));
        EXPECT_TRUE(InOtherThread(EmbedsMedia));
        if (isSetByHost) settings.SetBoolProp(kEmbedded, true);
        exporter->ReleaseExportOptions(options);
        // The host's value is restored: false by default, or true if the host has set the option meanwhile.
        EXPECT_EQ(KZemGet<bool>(embedded), isSetByHost);
    }
}

TEST_F(ThreadOptions, HostCanChangeListOfPropertiesWhoseFilesAreNotEmbedded)
{
    using Names = std::set<std::string>;
    const KZemProperty list = KZemIOSettings::IOSettingsRef().GetProperty(kZemSkippedProperties);
    // Returns the names in the list that the calling thread uses for an export.
    const auto getSkipped = [] {
        Names names;
        const auto skipped = native::GetWriteSettings().mSkippedProperties;
        for (auto name = skipped.Begin(); name != skipped.End(); ++name)
            names.insert(name->GetValue().Buffer());
        return names;
    };
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(
        manager->GetIOPluginRegistry()->FindWriterIDByDescription("ZEM 7.0 binary (*.zem)"));
    KZemStreamOptions* options = exporter->GetExportOptions();
    // By default, the writer doesn't embed the files of these properties. Other threads use the host's list,
    // which is empty.
    EXPECT_EQ(getSkipped(), (Names{"thumbnail", "DescAbsoluteURL", "DescRelativeURL"}));
    EXPECT_EQ(InOtherThread(getSkipped), Names());
    // The list is an option with a child for each name. Remove "thumbnail" from the list, and add "mine".
    ASSERT_EQ(KZemGet<KString>(list.GetChild()), "thumbnail");
    list.GetChild().Set("", eZemString);
    KZemProperty::Create(list, "#3", DTString).Set("mine", eZemString);
    EXPECT_EQ(getSkipped(), (Names{"mine", "DescAbsoluteURL", "DescRelativeURL"}));
    exporter->ReleaseExportOptions(options);
    // Only the host's own name is still in the list.
    EXPECT_EQ(getSkipped(), Names{"mine"});
}

TEST_F(ThreadOptions, OptionSetByHostOverridesEarlierValuesOfThread)
{
    // While a `KZemThreadOptions` exists, its values replace the host's options in this thread. But if the
    // host sets an option in the meantime, the host's value is used.
    constexpr const char* kSkipped = "Export|AdvOptGrp|Zem|Embedded_Skipped_Properties";
    KZemThreadOptions outer;
    outer.Set(kEmbedded, true);
    {
        KZemThreadOptions inner;
        inner.Set(kEmbedded, false);
        inner.SkipOnly({"thumbnail"});
        // The values of the newest `KZemThreadOptions` object count.
        EXPECT_FALSE(EmbedsMedia());
        EXPECT_TRUE(KZemThreadOptions::FindSkipped());
        // `FindSkipped` returns the list from `SkipOnly` until the host sets its own list.
        KZemIOSettings::IOSettingsRef().SetStringProp(kSkipped, "mine");
        EXPECT_FALSE(KZemThreadOptions::FindSkipped());
    }
    EXPECT_TRUE(EmbedsMedia());
    // The value that the host sets now replaces the one in `outer`.
    KZemIOSettings::IOSettingsRef().SetBoolProp(kEmbedded, false);
    EXPECT_FALSE(EmbedsMedia());
}
