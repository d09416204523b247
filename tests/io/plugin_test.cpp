#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/message_log.h"
#include "tests/io/plain_format.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/loading_strategy.h"
#include "zemfilesdk/io/user_notification.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

using namespace zemsdk_vq_infra;

namespace {

class Plugins : public ManagerFixture {
protected:
    Plugins() { manager->GetMessageEmitter().AddListener(&log); }
    ~Plugins() override { manager->GetMessageEmitter().RemoveListener(&log); }

    std::string TakeLog()
    {
        std::string all;
        for (const std::string& line : log.Take()) all += line.substr(line.find(' ') + 1) + ";";
        return all;
    }

    TemporaryFolder folder;
    MessageLog log;
};

TEST_F(Plugins, RegisterFormatsAndClassesAndReceiveEventsUntilUnloaded)
{
    // This library contains a file format, but no `KZemPlugin`.
    EXPECT_FALSE(manager->LoadPlugin(FORMAT_PLUGIN));
    // This library contains two plug-ins, "Formats" and "Picky".
    ASSERT_TRUE(manager->LoadPlugin(GENERAL_PLUGIN));
    // `FindPlugin` expects the exact version.
    EXPECT_EQ(manager->FindPlugin("Picky", "1"), nullptr);
    const KZemPlugin* picky = manager->FindPlugin("Picky", "1.0");
    ASSERT_EQ(manager->GetPluginCount(), 2);
    ASSERT_EQ(manager->GetPlugins()[1], picky);
    // Each plug-in has an object for its settings, which the host can destroy.
    EXPECT_STREQ(picky->GetPluginSettings()->GetName(), "PluginSettings");
    picky->GetPluginSettings()->Destroy();
    EXPECT_EQ(picky->GetPluginSettings(), nullptr);

    // The plug-in "Formats" has registered a file format and the class "Gadget".
    EXPECT_GE(manager->GetIOPluginRegistry()->FindWriterIDByExtension("gadget"), 0);
    const int format = manager->GetIOPluginRegistry()->FindReaderIDByExtension("gadget");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    importer->SetFileFormat(format);
    EXPECT_TRUE(importer->Initialize(folder.Write("a.gadget").c_str()));
    KZemPlug* gadget = manager->CreateClass(manager->FindClass("Gadget"), "gadget");
    ASSERT_NE(gadget, nullptr);

    // Send an event before and after the plug-ins are unloaded.
    manager->EmitPluginsEvent(KZemEventPreExport(nullptr));
    EXPECT_TRUE(manager->UnloadPlugins());
    manager->EmitPluginsEvent(KZemEventPreExport(nullptr));
    // The plug-ins log the names of their functions that are called. They haven't received the second event.
    EXPECT_EQ(TakeLog(), "Formats OnExport;Picky OnExport;Formats SpecificTerminate;Picky SpecificTerminate;"
                         "Formats Destroy;Picky Destroy;");
    EXPECT_EQ(manager->GetPluginCount(), 0);
    // Objects of the plug-in's class still exist.
    EXPECT_STREQ(gadget->GetClassId().GetName(), "Gadget");
}

TEST_F(Plugins, LoadPluginsDirectoryLoadsOnlyFilesWithGivenExtension)
{
    // `GENERAL_PLUGIN` contains the plug-ins "Formats" and "Picky". `FORMAT_PLUGIN` contains no plug-ins.
    for (const char* name : {"a.so", "c.so.bak"}) std::filesystem::copy(GENERAL_PLUGIN, folder / name);
    // On Windows, these are other names for "b.so" and for "a.so".
    for (const char* name : {"b.SO", ".\\a.so"})
        if (!kIsWindows) std::filesystem::copy(GENERAL_PLUGIN, folder / name);
    std::filesystem::copy(FORMAT_PLUGIN, folder / "d.so");
    folder.Write("e.so", "no library");
    // If the manager has a user notification, the plug-in "Picky" fails to initialize.
    KZemUserNotification::Create(manager, "", "");

    EXPECT_FALSE(manager->LoadPluginsDirectory((folder / "none").c_str(), "so"));
    // Only "a.so" provides plug-ins: the extension is case-sensitive, names with a backslash are ignored, and
    // "d.so" and "e.so" contain no plug-ins. "Picky" is destroyed because it fails, and "Formats" remains.
    EXPECT_TRUE(manager->LoadPluginsDirectory(folder.Path().c_str(), "so"));
    EXPECT_EQ(TakeLog(), "Picky Destroy;");
    EXPECT_EQ(manager->GetPluginCount(), 1);
    // `LoadPlugin` returns false because "Picky" fails again, but it loads "Formats" a second time.
    EXPECT_FALSE(manager->LoadPlugin((folder / "a.so").c_str()));
    EXPECT_EQ(manager->GetPluginCount(), 2);
}

TEST_F(Plugins, LoadingStrategyLoadsPluginsOnlyOnceAndIntoGivenContainer)
{
    // This loading strategy loads the plug-ins of a library, here "Formats" and "Picky".
    KZemScopedLoadingFileName strategy(GENERAL_PLUGIN);
    // Nothing is loaded yet, so this has no effect.
    strategy.Unload();
    auto container = std::make_unique<KZemPluginContainer>();
    // The second call doesn't load the plug-ins again.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(strategy.Load({manager, container.get(), nullptr}), KZemLoadingStrategy::eAllLoaded);
    }
    // The plug-ins are in the container, and not in the strategy.
    EXPECT_TRUE(strategy.GetPlugins().IsEmpty());
    strategy.Unload();
    // The strategy doesn't access the container anymore.
    container.reset();
    strategy.Unload();
    EXPECT_EQ(TakeLog(), "Formats SpecificTerminate;Picky SpecificTerminate;Formats Destroy;Picky Destroy;");
}

TEST_F(Plugins, LoadingStrategyTerminatesOnlyInitializedPlugins)
{
    // If `SpecificInitialize` returns false, the plug-in is destroyed without a call of `SpecificTerminate`.
    // `canInitialize` is the result of `SpecificInitialize`.
    struct RecordingPlugin : KZemPlugin {
        RecordingPlugin() : KZemPlugin({"Recording", "1"}, nullptr) {}
        void Destroy() override { calls.emplace_back("Destroy"); }
        bool SpecificInitialize() override { return canInitialize; }
        bool SpecificTerminate() override
        {
            calls.emplace_back("SpecificTerminate");
            return true;
        }
        bool canInitialize = false;
        std::vector<std::string> calls;
    };
    struct Strategy : KZemLoadingStrategy {
        bool SpecificLoad(KZemPluginData&) override { return true; }
        void SpecificUnload() override {}
    };
    for (const bool canInitialize : {true, false}) {
        RecordingPlugin plugin;
        plugin.canInitialize = canInitialize;
        {
            Strategy strategy;
            strategy.Register(plugin);
            EXPECT_EQ(strategy.Load({manager}), canInitialize ? Strategy::eAllLoaded : Strategy::eAllFailed);
        }
        const std::vector<std::string> expected = {"SpecificTerminate", "Destroy"};
        EXPECT_EQ(plugin.calls, canInitialize ? expected : std::vector<std::string>{"Destroy"});
    }
}

TEST_F(Plugins, ParametersAreRestoredAndMissingPluginsAreReported)
{
    // Writes a file with the parameters of all plug-ins, and nothing else.
    struct Writer : PlainWriter {
        using PlainWriter::PlainWriter;
        void PluginWriteParameters(KZemObject& parameters) override
        {
            file.FieldWriteS("Name", parameters.GetName());
        }
        void Run(const std::string& name, KZemScene& scene)
        {
            ASSERT_TRUE(file.ProjectCreate(name.c_str(), this, true, false));
            PluginsWriteBegin(scene);
            PluginsWrite(file);
            PluginsWriteEnd(scene);
            file.ProjectClose();
        }
        KZem file;
    };
    // Reads this file, and passes the parameters to the plug-ins.
    struct Reader : PlainReader {
        using PlainReader::PlainReader;
        void PluginReadParameters(KZemObject& parameters) override
        {
            ASSERT_TRUE(file.FieldReadBlockBegin());
            parameters.SetName(file.FieldReadS("Name", ""));
            file.FieldReadBlockEnd();
        }
        void Run(const std::string& name, KZemScene& scene)
        {
            ASSERT_TRUE(file.ProjectOpen(name.c_str(), this));
            PluginsReadBegin(scene);
            for (; file.FieldReadBegin("PluginParameters"); file.FieldReadEnd()) {
                const KString plugin = file.FieldReadS();
                PluginsRead(plugin, KString(file.FieldReadS()));
            }
            PluginsReadEnd(scene);
            file.ProjectClose();
        }
        KZem file;
    };
    KZemScene& scene = *KZemScene::Create(manager, "");
    ASSERT_TRUE(manager->LoadPlugin(GENERAL_PLUGIN));
    // Save the parameters of "Formats" and "Picky".
    const int objects = CountLiving<KZemObject>();
    Writer(*manager, 0).Run(folder / "a.zem", scene);
    EXPECT_EQ(TakeLog(), "Formats WriteBegin;Picky WriteBegin;Formats WriteEnd;Picky WriteEnd;");
    // The objects that contained the parameters have been destroyed.
    EXPECT_EQ(CountLiving<KZemObject>(), objects);

    // Load the plug-ins again, but without "Picky": it fails to initialize if the manager has a user
    // notification.
    manager->UnloadPlugins();
    const KZemUserNotification* notification = KZemUserNotification::Create(manager, "", "");
    manager->LoadPlugin(GENERAL_PLUGIN);
    TakeLog();
    // "Formats" logs the name of the object with its parameters. It had changed this name to "saved Formats
    // Parameters" before the object was saved.
    Reader(*manager, 0).Run(folder / "a.zem", scene);
    EXPECT_EQ(TakeLog(), "Formats ReadBegin;Formats saved Formats Parameters;Formats ReadEnd;");
    // Entry 6 contains the problems with reading or writing files.
    ASSERT_EQ(notification->GetEntry(6)->GetDetailsCount(), 1);
    EXPECT_STREQ(*notification->GetEntry(6)->GetDetail(0),
                 "Plug-in Picky version 1.0 is missing, unexpected results might occur.");
}

TEST_F(Plugins, ImportPassesParametersInZem6FileToPluginsThatSavedThem)
{
    ASSERT_TRUE(manager->LoadPlugin(GENERAL_PLUGIN));
    // The exporter writes ZEM 6 by default.
    const std::string name = folder / "scene.zem";
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    ASSERT_TRUE(exporter->Initialize(name.c_str()));
    ASSERT_TRUE(exporter->Export(KZemScene::Create(manager, "")));
    KZemImporter* importer = KZemImporter::Create(manager, "");
    ASSERT_TRUE(importer->Initialize(name.c_str()));
    TakeLog();
    EXPECT_TRUE(importer->Import(KZemScene::Create(manager, "")));
    // Each plug-in logs the name of the object with its parameters, and the value of the parameter "Copies",
    // which was saved as 3.
    EXPECT_EQ(TakeLog(),
              "Formats ReadBegin;Picky ReadBegin;Formats Formats Parameters 3;Picky Picky Parameters 3;"
              "Formats ReadEnd;Picky ReadEnd;");
}

TEST_F(Plugins, ListenersAreNotifiedImmediatelyOfChangesByPlugins)
{
    // If a plug-in moves a node during an export or import, listeners are notified while the node is being
    // moved, and not at the end of the export or import. Here, the plug-in itself is the listener.
    struct Mover : KZemPlugin {
        explicit Mover(KZemNode& moved) : KZemPlugin({"Mover", "1"}, nullptr), node(moved)
        {
            BindHandler(node, &Mover::OnChange);
        }
        void Destroy() override {}
        bool SpecificInitialize() override { return true; }
        bool SpecificTerminate() override { return true; }
        void WriteBegin(KZemScene&) override { Move("WriteBegin;"); }
        void ReadParameters(KZemObject&) override { Move("ReadParameters;"); }
        void ReadEnd(KZemScene&) override { Move("ReadEnd;"); }
        void OnChange(const KZemObjectPropertyChanged&) { steps += "notified in "; }
        void Move(const char* step)
        {
            node.mLclTranslation.Set({double(steps.size() + 1), 0, 0});
            steps += step;
        }
        KZemNode& node;
        /// Contains the steps in which the plug-in has moved the node. "notified in " before a step means
        /// that a listener was notified while the node was being moved.
        std::string steps;
    };
    struct Strategy : KZemLoadingStrategy {
        bool SpecificLoad(KZemPluginData&) override { return true; }
        void SpecificUnload() override {}
    };
    Mover mover(*KZemNode::Create(manager, ""));
    auto& strategies = KZemSdkManagerPrivate::Of(*manager).mLoadingStrategies;
    Strategy strategy;
    strategy.Register(mover);
    strategies.push_back(&strategy);

    const std::string name = folder / "scene.zem";
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    EXPECT_TRUE(exporter->Initialize(name.c_str()) && exporter->Export(KZemScene::Create(manager, "")));
    EXPECT_EQ(std::exchange(mover.steps, ""), "notified in WriteBegin;");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    EXPECT_TRUE(importer->Initialize(name.c_str()) && importer->Import(KZemScene::Create(manager, "")));
    EXPECT_EQ(mover.steps, "notified in ReadParameters;notified in ReadEnd;");

    strategies.pop_back();
    strategy.Unregister(mover);
}

}  // namespace
