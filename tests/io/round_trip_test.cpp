// Exports scenes and imports them again, mostly in the native format.

#include <stdexcept>

#include "tests/io/round_trip_fixture.h"
#include "tests/system/disk_limit.h"
#include "tests/system/special_files.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/io/format_stream_options.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/images/video.h"

using namespace scripted;

namespace {

/// Destroys `victim` as soon as a property of `changed` changes.
class Destroyer : public kzemevents::KZemListener {
public:
    Destroyer(KZemObject& changed, KZemObject& victim) : mVictim(&victim)
    {
        BindHandler(changed, &Destroyer::OnChange);
    }
    void OnChange(const KZemObjectPropertyChanged&)
    {
        if (KZemObject* victim = std::exchange(mVictim, nullptr)) victim->Destroy();
    }

private:
    KZemObject* mVictim;
};

/// Creates a video with a relative file name only. An export to a native file changes this video, because it
/// also sets the other file name.
KZemVideo* CreateVideoThatASaveChanges(KZemScene& scene, const char* name)
{
    KZemVideo* video = KZemVideo::Create(&scene, name);
    video->SetRelativeFileName("flag.png");
    return video;
}

/// Moves the node `first` at the start of an export, like a plug-in. Then moves `second`, like a listener of
/// `first`.
class Mover : public kzemevents::KZemListener {
public:
    Mover(KZemSdkManager& manager, KZemNode& first, KZemNode& second)
        : mLoaded(KZemSdkManagerPrivate::Of(manager).mPluginEmitters), mFirst(first), mSecond(second)
    {
        mLoaded.push_back(&mEmitter);
        BindHandler(mEmitter, &Mover::OnSave);
        BindHandler(first, &Mover::OnChange);
    }
    ~Mover() { mLoaded.pop_back(); }
    void OnSave(const KZemEventPreExport&) { mFirst.mLclTranslation.Set({4.5, 0, 0}); }
    void OnChange(const KZemObjectPropertyChanged&) { mSecond.mLclTranslation.Set({8.25, 0, 0}); }

private:
    std::vector<kzemevents::KZemEmitter*>& mLoaded;
    kzemevents::KZemEmitter mEmitter;
    KZemNode& mFirst;
    KZemNode& mSecond;
};

/// Destroys a scene at the start of an export or import, like a plug-in.
class SceneDestroyer : public kzemevents::KZemListener {
public:
    SceneDestroyer(KZemSdkManager& manager, KZemScene& scene)
        : mLoaded(KZemSdkManagerPrivate::Of(manager).mPluginEmitters), mScene(scene)
    {
        mLoaded.push_back(&mEmitter);
        BindHandler(mEmitter, &SceneDestroyer::OnSave);
        BindHandler(mEmitter, &SceneDestroyer::OnRead);
    }
    ~SceneDestroyer() { mLoaded.pop_back(); }
    void OnSave(const KZemEventPreExport&) { mScene.Destroy(); }
    void OnRead(const KZemEventPreImport&) { mScene.Destroy(); }

private:
    std::vector<kzemevents::KZemEmitter*>& mLoaded;
    kzemevents::KZemEmitter mEmitter;
    KZemScene& mScene;
};

}  // namespace

TEST_F(RoundTrip, ExportAndImportFailIfPluginDestroysSceneAtStart)
{
    // A `SceneDestroyer` acts like a plug-in that destroys the scene as soon as an export or import starts.
    for (const int format : {kAscii6, kAscii7}) {
        SCOPED_TRACE(format);
        scene = KZemScene::Create(manager, "");
        ASSERT_TRUE(Export(format) && importer->Initialize(name.c_str()));
        {
            const SceneDestroyer destroyer(*manager, *scene);
            EXPECT_FALSE(Export(format));
        }
        scene = KZemScene::Create(manager, "");
        const SceneDestroyer destroyer(*manager, *scene);
        EXPECT_FALSE(importer->Import(scene));
    }
}

TEST_F(RoundTrip, ObjectsDestroyedByListenersDuringExportAreStillSaved)
{
    // `victim` is the object that the listener destroys: the video or a node.
    for (const char* victim : {"Video::Flag", "Model::Mast"}) {
        KZemVideo* flag = CreateVideoThatASaveChanges(*scene, "Flag");
        KZemObject* mast = scene->GetRootNode()->FindChild("Mast", false);
        const KZemWeakPointer<KZemObject> watched(victim == std::string("Model::Mast") ? mast : flag);
        // The export changes the video, and the listener then destroys the victim.
        const Destroyer destroyer(*flag, *watched.Get());
        EXPECT_TRUE(Export(kAscii7));
        // The file contains the victim anyway.
        EXPECT_NE(folder.Read("a.zem").find(victim), std::string::npos);
        EXPECT_EQ(watched.Get(), nullptr) << victim;
    }
}

TEST_F(RoundTrip, ObjectsDestroyedByListenersAreStillSavedIfHostCallsWriter)
{
    // Here, the host doesn't call `KZemExporter::Export`, but the functions of the writer.
    for (const int format : {kAscii6, kAscii7}) {
        KZemVideo* flag = CreateVideoThatASaveChanges(*scene, "Flag");
        const KZemWeakPointer<KZemObject> watched(flag);
        // The writer changes the video, and the listener then destroys it.
        const Destroyer destroyer(*flag, *flag);
        const std::unique_ptr<KZemWriter> writer(
            manager->GetIOPluginRegistry()->CreateWriter(*manager, *exporter, format));
        ASSERT_TRUE(writer->FileCreate(name.c_str()));
        EXPECT_TRUE(writer->Write(scene, writer->GetWriteOptions()));
        EXPECT_TRUE(writer->FileClose());
        // The file contains the video anyway.
        EXPECT_NE(folder.Read("a.zem").find("Video::Flag"), std::string::npos);
        EXPECT_EQ(watched.Get(), nullptr);
    }
}

TEST_F(RoundTrip, ChangesByListenersAtStartOfExportAreSaved)
{
    KZemNode* mast = scene->GetRootNode()->GetChild(0);
    // At the start of the export, `Mover` moves the mast, like a plug-in. A listener then moves the child of
    // the mast to 8.25, and the file contains this position.
    const Mover mover(*manager, *mast, *mast->GetChild(0));
    EXPECT_TRUE(Export(kAscii7));
    EXPECT_NE(folder.Read("a.zem").find("8.25"), std::string::npos);
}

TEST_F(RoundTrip, ListenersCanDestroySceneDuringImport)
{
    const std::string file = folder.Write("a.obj", "v 0 0 0\nv 1 0 0\nv 0 1 0\nf 1 2 3\n");
    importer->SetFileFormat(manager->GetIOPluginRegistry()->FindReaderIDByExtension("obj"));
    const KZemWeakPointer<KZemObject> watched(scene);
    // The import changes the document info, and the listener then destroys the scene.
    const Destroyer destroyer(*scene->GetDocumentInfo(), *scene);
    EXPECT_TRUE(importer->Initialize(file.c_str()) && importer->Import(scene));
    // The scene has been destroyed.
    EXPECT_EQ(watched.Get(), nullptr);
}

TEST_F(RoundTrip, ListenersCanDestroySceneWhileHostCallsReader)
{
    // Here, the host doesn't call `KZemImporter::Import`, but the functions of the reader.
    KZemProperty::Create(scene, "Harbour", DTString).ModifyFlag(ZemPropertyFlags::eFlagUserDefined, true);
    const KZemIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    const int collada = registry.FindWriterIDByExtension("dae");
    for (const int format : {kAscii7, collada}) {
        SCOPED_TRACE(format);
        ASSERT_TRUE(Export(format));
        KZemScene* target = KZemScene::Create(manager, "");
        KZemProperty::Create(target, "Harbour", DTString);
        const KZemWeakPointer<KZemObject> watched(target);
        // The reader changes the scene or its settings, and the listeners then destroy the scene.
        const Destroyer destroyer(*target, *target);
        const Destroyer other(target->GetGlobalSettings(), *target);

        importer->SetFileFormat(registry.FindReaderIDByExtension(format == collada ? "dae" : "zem"));
        ASSERT_TRUE(importer->Initialize(name.c_str()));
        const std::unique_ptr<KZemReader> reader(
            registry.CreateReader(*manager, *importer, importer->GetFileFormat()));
        ASSERT_TRUE(reader->FileOpen(KString(name.c_str()).Buffer()));
        EXPECT_TRUE(reader->Read(target, reader->GetReadOptions(true)));
        EXPECT_EQ(watched.Get(), nullptr);
    }
}

TEST_F(RoundTrip, AnotherManagerImportsSameSceneFromEachZem7Format)
{
    for (const int format : {kBinary7, kAscii7, kEncrypted7}) {
        SCOPED_TRACE(format);
        ASSERT_TRUE(Export(format)) << exporter->GetLastErrorString();
        const std::unique_ptr<KZemSdkManager, void (*)(KZemSdkManager*)> second(
            KZemSdkManager::Create(), [](KZemSdkManager* m) { m->Destroy(); });
        KZemScene* read = KZemScene::Create(second.get(), "");
        KZemImporter* in = KZemImporter::Create(second.get(), "");
        ASSERT_TRUE(in->Initialize(name.c_str())) << in->GetLastErrorString();
        // `Initialize` has read the axes and the unit of the scene: Z is up, and the unit is a meter.
        KZemAxisSystem axes = KZemAxisSystem::DirectX;
        KZemSystemUnit unit = KZemSystemUnit::km;
        EXPECT_TRUE(in->GetAxisInfo(&axes, &unit) && axes == KZemAxisSystem::ToviZUp);
        // A meter has 100 centimeters.
        EXPECT_EQ(unit.GetScaleFactor(), 100);

        ASSERT_TRUE(in->Import(read));
        EXPECT_STREQ(in->GetLastErrorString(), "");
        EXPECT_EQ(read->GetDocumentInfo()->mTitle, "A sail");
        ExpectSameProperties(*scene->GetDocumentInfo(), *read->GetDocumentInfo());
        ExpectSameProperties(scene->GetGlobalSettings(), read->GetGlobalSettings());
        ExpectSameChildren(*scene->GetRootNode(), *read->GetRootNode());

        // If the host doesn't want `Initialize` to read these values, `GetAxisInfo` returns the defaults.
        in->ParseForGlobalSettings(false);
        EXPECT_TRUE(in->Initialize(name.c_str()) && in->GetAxisInfo(&axes, &unit));
        EXPECT_TRUE(axes == KZemAxisSystem::ToviYUp && unit == KZemSystemUnit::cm);
    }
}

TEST_F(RoundTrip, ImportOfTruncatedFileFailsWithMessage)
{
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (const int format : {formats.GetNativeWriterFormat(), kBinary7, kAscii7, kEncrypted7,
                             formats.FindWriterIDByExtension("wxs")}) {
        SCOPED_TRACE(formats.GetWriterFormatDescription(format));
        ASSERT_TRUE(Export(format));
        std::filesystem::resize_file(name, std::filesystem::file_size(name) / 2);
        importer->SetFileFormat(formats.FindReaderIDByExtension(formats.GetWriterFormatExtension(format)));
        EXPECT_FALSE(importer->Initialize(name.c_str()) && importer->Import(KZemScene::Create(manager, "")));
        KString message;
        importer->GetMessage(message);
        EXPECT_FALSE(message.IsEmpty());
    }
}

TEST_F(RoundTrip, MessagesDoNotMentionOptionsThatHostHasRemoved)
{
    // Messages list missing options that the host has tried to set. They must not list options that the
    // readers and writers themselves try to set.
    for (const char* group : {"Import|AdvOptGrp|FileFormat", "Export|AdvOptGrp"})
        KZemIOSettings::IOSettingsRef().GetProperty(group).Destroy();
    for (const int format : {kAscii6, kAscii7, kAscii6}) {
        KString message;
        ASSERT_TRUE(Export(format));
        exporter->GetMessage(message);
        EXPECT_EQ(message, "");
        ASSERT_TRUE(importer->Initialize(name.c_str()) && importer->Import(KZemScene::Create(manager, "")));
        importer->GetMessage(message);
        EXPECT_EQ(message, "");
    }
}

TEST_F(RoundTrip, ExportToFullDiskKeepsExistingFile)
{
    for (const int format : {kBinary7, kAscii7, kEncrypted7}) {
        ASSERT_TRUE(Export(format));
        const std::string old = folder.Read("a.zem");
        // The length of an ASCII file depends on the digits of the current time, so the next file can be
        // shorter.
        const size_t end = old.size() - (format == kAscii7 ? 16 : 0);
        // The disk becomes full at each byte of a binary file. For the other formats, only every 37th byte
        // and the last 200 are tested.
        for (size_t size = 0; size < end; size += format == kBinary7 || size + 200 > end ? 1 : 37) {
            const bool exports = (DiskLimit(size), Export(format));
            ASSERT_FALSE(exports) << format << ", " << size;
            ASSERT_TRUE(folder.Read("a.zem") == old && !folder.Has("a.tmp")) << format << ", " << size;
        }
    }
}

TEST_F(RoundTrip, ExportAndImportResolveDotDotWithoutFollowingLinks)
{
    // "link/.." means the folder that contains the link, and not the parent folder of the link's target.
    folder.Write("store/a.zem", "another scene");
    std::filesystem::create_directory(folder / "store/inner");
    if (CanMakeLinks()) MakeLink("store/inner", folder / "link");
    exporter->SetFileFormat(kBinary7);
    // Both paths lead to "a.zem". If links were followed, the first one would lead to "store/a.zem".
    for (const char* way : {"link/../a.zem", "missing/../a.zem"}) {
        SCOPED_TRACE(way);
        folder.Write("a.zem", "old");
        EXPECT_TRUE(exporter->Initialize((folder / way).c_str()) && exporter->Export(scene));
        EXPECT_EQ(folder.Read("store/a.zem"), "another scene");
        EXPECT_FALSE(folder.Has("a.tmp"));
        KZemScene* read = KZemScene::Create(manager, "");
        EXPECT_TRUE(importer->Initialize((folder / way).c_str()) && importer->Import(read));
        ExpectSameChildren(*scene->GetRootNode(), *read->GetRootNode());
    }
}

TEST_F(RoundTrip, ImportFailsIfStreamThrowsException)
{
    // Allows a number of calls of `Read` and `Seek`, and then throws an exception at each call.
    struct Stream : KFile {
        explicit Stream(int calls) : mCalls(calls) {}
        uint64_t Read(void* buffer, uint64_t count) override
        {
            Reach();
            return KFile::Read(buffer, count);
        }
        void Seek(kSeekPos origin, int64_t offset) override
        {
            Reach();
            KFile::Seek(origin, offset);
        }
        void Reach()
        {
            if (mCalls-- <= 0) throw std::runtime_error("lost");
        }
        int mCalls;
    };
    constexpr int kMaxCalls = 1000;
    const KZemIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
    for (const char* extension : {"zem", "dae"}) {
        SCOPED_TRACE(extension);
        const std::string file = folder / (std::string("thrown.") + extension);
        exporter->SetFileFormat(registry.FindWriterIDByExtension(extension));
        ASSERT_TRUE(exporter->Initialize(file.c_str()) && exporter->Export(scene));
        importer->SetFileFormat(registry.FindReaderIDByExtension(extension));
        // The stream throws an exception at the first call, then at the second call and so on. The import
        // fails until the stream allows enough calls.
        int calls = 0;
        for (bool isRead = false; !isRead && calls < kMaxCalls; ++calls) {
            Stream* stream = new Stream(calls);
            ASSERT_TRUE(stream->Open(file.c_str(), "rb"));
            isRead = importer->Initialize(stream) && importer->Import(KZemScene::Create(manager, ""));
        }
        EXPECT_GT(calls, 3);
        EXPECT_LT(calls, kMaxCalls);
    }
}

TEST_F(RoundTrip, ImportKeepsItsImporterAndOptionsIfTheyAreMembersOfScene)
{
    // An import removes the previous content of the scene, but not the importer and the options that it uses.
    // They are connected to the scene, or to a node of the scene.
    ASSERT_TRUE(Export(kBinary7));
    for (const bool belongToANode : {false, true}) {
        KZemScene* read = KZemScene::Create(manager, "");
        KZemObject* container = read;
        if (belongToANode) container = KZemNode::Create(read, "Old");
        KZemImporter* in = KZemImporter::Create(container, "");
        KZemStreamOptions* options = KZemStreamOptionsZemReader::Create(container, "");
        EXPECT_TRUE(in->Initialize(name.c_str()) && in->Import(read, options));
        EXPECT_TRUE(read->IsMember(in) && read->IsMember(options));
        ExpectSameChildren(*scene->GetRootNode(), *read->GetRootNode());
    }
}

TEST_F(RoundTrip, ExportWithMotionOptionsOmitsGeometry)
{
    exporter->SetFileFormat(kBinary7);
    ASSERT_TRUE(exporter->Initialize(name.c_str()));
    // Native writers reject the options of other formats, except those for writing motion files.
    EXPECT_FALSE(exporter->Export(scene, KZemStreamOptionswxsWriter::Create(manager, "")));
    ASSERT_TRUE(exporter->Initialize(name.c_str()));
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    settings.SetBoolProp("Export|AdvOptGrp|Zem|Animation", false);
    const int updateId = settings.GetUpdateId();
    // With these options, the exporter writes nodes and their animation, but no geometry.
    EXPECT_TRUE(exporter->Export(scene, KZemStreamOptionsMotionWriter::Create(manager, "")));
    // The export changes only the setting "Template", which contains whether the scene is a template.
    EXPECT_EQ(settings.GetUpdateId(), updateId + 1);
    EXPECT_EQ(folder.Read("a.zem").find("Vertices"), std::string::npos);

    // The animation is still disabled in the host's settings. The next export, without these options,
    // includes geometry again.
    EXPECT_FALSE(settings.GetBoolProp("Export|AdvOptGrp|Zem|Animation", true));
    ASSERT_TRUE(Export(kBinary7));
    EXPECT_NE(folder.Read("a.zem").find("Vertices"), std::string::npos);
}

TEST_F(RoundTrip, ImportCanBeRepeatedWithoutInitializeInEveryFormat)
{
    // The formats before `firstWriter` are those of the library.
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    for (int format = 0; format < firstWriter; ++format) {
        SCOPED_TRACE(formats.GetWriterFormatDescription(format));
        ASSERT_TRUE(Export(format));
        importer->SetFileFormat(formats.FindReaderIDByExtension(formats.GetWriterFormatExtension(format)));
        ASSERT_TRUE(importer->Initialize(name.c_str()));
        // Import the file three times. Each time, the new scene must have the same nodes.
        std::string first;
        for (int i = 0; i < 3; ++i) {
            KZemScene* read = KZemScene::Create(manager, "");
            EXPECT_TRUE(importer->Import(read)) << importer->GetLastErrorString();
            EXPECT_EQ(importer->GetLastErrorID(), KZemIO::eNoError);
            std::string names;
            for (int n = 0; n < read->GetNodeCount(); ++n)
                names += read->GetNode(n)->GetName() + std::string(" ");
            if (i == 0) first = names;
            EXPECT_EQ(names, first);
            EXPECT_NE(names.find("Sail"), std::string::npos);
        }
    }
}

TEST_F(RoundTrip, ImportUsesFormatThatIsSetAfterInitialize)
{
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    // Write ZEM 6, since ZEM 7 can't be read from a stream.
    ASSERT_TRUE(Export(formats.GetNativeWriterFormat()));
    // Open the file by its name, and then from a stream. Each time, the format is OBJ at first, and the
    // native format is set after `Initialize`.
    for (const bool isStream : {false, true}) {
        importer->SetFileFormat(formats.FindReaderIDByExtension("obj"));
        KFile* stream = isStream ? new KFile : nullptr;
        ASSERT_TRUE(isStream ? stream->Open(name.c_str(), "rb") && importer->Initialize(stream)
                             : importer->Initialize(name.c_str()));
        importer->SetFileFormat(formats.GetNativeReaderFormat());
        // The scene has no takes. To find this out, the importer opens the file again in the native format.
        EXPECT_EQ(importer->GetTakeCount(), 0);
        KZemScene* read = KZemScene::Create(manager, "");
        EXPECT_TRUE(importer->Import(read)) << importer->GetLastErrorString();
        EXPECT_TRUE(read->FindNodeByName("Sail"));
    }
}

TEST_F(RoundTrip, ImportReadsStreamAfterFormatWasChangedAndRestored)
{
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();
    ASSERT_TRUE(Export(formats.GetNativeWriterFormat()));
    KFile* stream = new KFile;
    ASSERT_TRUE(stream->Open(name.c_str(), "rb") && importer->Initialize(stream));
    // Change the format to OBJ and back. Since the importer reads nothing in between, this has no effect.
    importer->SetFileFormat(formats.FindReaderIDByExtension("obj"));
    importer->SetFileFormat(formats.GetNativeReaderFormat());
    KZemScene* read = KZemScene::Create(manager, "");
    EXPECT_TRUE(importer->Import(read)) << importer->GetLastErrorString();
    EXPECT_TRUE(read->FindNodeByName("Sail"));
}

/// Imports two files with the same takes. The current take is "Walk" in the file of `importer`, and "Run" in
/// the file of `otherImporter`.
class CurrentTakes : public RoundTrip {
protected:
    CurrentTakes()
    {
        KZemNode* mast = scene->FindNodeByName("Mast");
        for (const char* take : {"Walk", "Run", "Jump"}) {
            scene->CreateTake(take);
            mast->mLclTranslation.GetKFCurveNode(true, take)->Get(0)->FCurveGet()->KeyAdd(KTime(0));
        }
        scene->SetCurrentTake("Run");
        EXPECT_TRUE(Export(kBinary7));
        std::filesystem::rename(name, otherName);
        scene->SetCurrentTake("Walk");
        EXPECT_TRUE(Export(kBinary7));
        for (KZemImporter* in : {importer, otherImporter}) {
            EXPECT_TRUE(in->Initialize(in == importer ? name.c_str() : otherName.c_str()));
        }
    }

    void ChooseTake(const char* take) { KZemIOSettings::IOSettingsRef().SetStringProp(kSetting, take); }

    std::string ImportCurrentTake(KZemImporter& in)
    {
        KZemScene* read = KZemScene::Create(manager, "");
        EXPECT_TRUE(in.Import(read));
        return read->GetCurrentTakeName();
    }

    static constexpr const char* kSetting = "Import|AdvOptGrp|FileFormat|Zem|Current_Take_Name";
    const std::string otherName = folder / "b.zem";
    KZemImporter* otherImporter = KZemImporter::Create(manager, "");
};

TEST_F(CurrentTakes, EachFileOpensWithItsOwnCurrentTake)
{
    // `importer` and `otherImporter` read different files with the same takes. The current take is "Walk" in
    // the first file, and "Run" in the second one. `ImportCurrentTake` imports a file and returns the current
    // take of the new scene.
    EXPECT_EQ(importer->GetCurrentTakeName(), "Walk");
    EXPECT_EQ(otherImporter->GetCurrentTakeName(), "Run");
    EXPECT_EQ(ImportCurrentTake(*importer), "Walk");
    EXPECT_EQ(ImportCurrentTake(*otherImporter), "Run");
    EXPECT_EQ(ImportCurrentTake(*importer), "Walk");
}

TEST_F(CurrentTakes, TakeChosenByHostAppliesOnlyToOneFile)
{
    // The current take is "Walk" in the file of `importer`, and "Run" in the file of `otherImporter`. The
    // host can choose another take with a setting, but all files share this setting. The choice applies to
    // the file whose takes the host has read last. Here, this is the file of `importer`.
    importer->GetTakeCount();
    ChooseTake("Jump");
    otherImporter->GetTakeCount();
    EXPECT_EQ(ImportCurrentTake(*importer), "Jump");
    EXPECT_EQ(ImportCurrentTake(*otherImporter), "Run");

    // Now each choice applies to the file that is imported next. "Run" is a choice too, although the setting
    // already has this value.
    ChooseTake("Run");
    EXPECT_EQ(ImportCurrentTake(*importer), "Run");
    ChooseTake("Jump");
    EXPECT_EQ(ImportCurrentTake(*otherImporter), "Jump");
    // The earlier choice for this file still applies.
    EXPECT_EQ(ImportCurrentTake(*importer), "Run");
}

TEST_F(CurrentTakes, TakeChosenByHostIsKeptIfOtherOptionWithSameNameIsAdded)
{
    importer->GetTakeCount();
    ChooseTake("Jump");
    KZemIOSettings& settings = KZemIOSettings::IOSettingsRef();
    // This option is in the group "Import". The one that `ChooseTake` sets is in another group.
    settings.AddProperty(settings.GetProperty("Import"), "Current_Take_Name", DTString, "", nullptr,
                         eZemNone);
    EXPECT_EQ(ImportCurrentTake(*importer), "Jump");
}
