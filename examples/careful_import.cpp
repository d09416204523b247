// Shows what an importer reports about files that are missing, damaged, incomplete or protected by a
// password. The files are imported in a background thread, as in a program whose window has to stay
// responsive.
//
// Usage: build/examples/bin/careful_import

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <functional>
#include <future>
#include <string>

#include "temporary_folder.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Prints the problems that the manager has collected, and clears the list. For example, importers of Collada
/// files report here what they have left out. `KZemUserNotification` can also write the list to a log file.
void PrintNotifications(KZemSdkManager* manager)
{
    KZemUserNotification* notification = manager->GetUserNotification();
    KZemUserNotificationFilteredIterator entries(*notification,
                                                 AccumulatorEntry::eError | AccumulatorEntry::eWarning);
    for (const AccumulatorEntry* entry = entries.First(); entry; entry = entries.Next()) {
        std::printf("Notification: %s\n", entry->GetDescription().Buffer());
        for (int i = 0; i < entry->GetDetailsCount(); ++i) {
            std::printf("  %s\n", entry->GetDetail(i)->Buffer());
        }
    }
    notification->InitAccumulator();  // clears the list
}

bool Import(KZemSdkManager* manager, const std::string& fileName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName.c_str(), format);
    importer->SetFileFormat(format);
    const bool isRead = importer->Initialize(fileName.c_str()) && importer->Import(scene);
    std::printf("\n%s: %s\n", ExtractFileName(fileName.c_str()).Buffer(), isRead ? "imported" : "failed");

    // Print the error and the message even if the import succeeded: parts of the file might be missing in the
    // scene.
    if (importer->GetLastErrorID() != KZemIO::eNoError)
        std::printf("Error %d: %s\n", importer->GetLastErrorID(), importer->GetLastErrorString());
    KString message;
    importer->GetMessage(message);
    if (!message.IsEmpty()) std::printf("Message: %s", message.Buffer());
    PrintNotifications(manager);

    importer->Destroy();
    scene->Destroy();
    return isRead;
}

/// Imports all sample files, and the last one again with its password. Returns whether the import with the
/// password succeeded.
bool ImportAll(KZemSdkManager* manager, const TemporaryFolder& folder)
{
    for (const char* name : {"missing.obj", "truncated.zem", "circle.hrl", "lines.dae", "password.zem"}) {
        Import(manager, folder / name);
    }
    std::printf("\nThe last file again, with its password:");
    KZemIOSettings::IOSettingsRef().SetStringProp("Import|AdvOptGrp|FileFormat|Zem|Password", "sesame");
    return Import(manager, folder / "password.zem");
}

/// Writes a file with a password, and a truncated copy of it.
bool WriteNativeFiles(KZemSdkManager* manager, const TemporaryFolder& folder)
{
    const std::string fileName = folder / "password.zem", truncated = folder / "truncated.zem";
    // Options apply to all exports of the process until you change them back.
    KZemIOSettings& options = KZemIOSettings::IOSettingsRef();
    options.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", true);
    options.SetStringProp("Export|AdvOptGrp|Zem|Password", "sesame");
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemNode::Create(scene->GetRootNode(), "treasure");
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    const bool isWritten = exporter->Initialize(fileName.c_str()) && exporter->Export(scene);
    if (!isWritten) std::fprintf(stderr, "%s: %s\n", fileName.c_str(), exporter->GetLastErrorString());
    options.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", false);
    exporter->Destroy();
    scene->Destroy();
    if (!isWritten) return false;

    KCopyFile(truncated.c_str(), fileName.c_str());
    std::filesystem::resize_file(std::filesystem::u8path(truncated), GetFileSize(truncated.c_str()) / 2);
    return true;
}

/// Writes an HRL file with a circle and a Collada file with lines. The importers support neither.
void WriteUnsupportedContent(const TemporaryFolder& folder)
{
    folder.Write("circle.hrl", "0\nSECTION\n2\nENTITIES\n0\nCIRCLE\n10\n1\n0\nENDSEC\n0\nEOF\n");
    folder.Write("lines.dae", R"(<COLLADA version="1.4.1">
        <asset><up_axis>Y_UP</up_axis></asset>
        <library_geometries><geometry id="g"><mesh>
            <source id="p"><float_array id="a" count="6">0 0 0 1 0 0</float_array><technique_common>
                <accessor source="#a" count="2" stride="3"/></technique_common></source>
            <vertices id="v"><input semantic="POSITION" source="#p"/></vertices>
            <lines count="1"><input semantic="VERTEX" source="#v" offset="0"/><p>0 1</p></lines>
        </mesh></geometry></library_geometries>
        <library_visual_scenes><visual_scene id="s"><node id="n"><instance_geometry url="#g"/></node>
        </visual_scene></library_visual_scenes>
        <scene><instance_visual_scene url="#s"/></scene>
    </COLLADA>)");
}

}  // namespace

int main()
{
    const TemporaryFolder folder("import");
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemUserNotification::Create(manager, "", "");
    const bool isWritten = WriteNativeFiles(manager, folder);
    WriteUnsupportedContent(folder);

    // Only one thread at a time can use the manager. So the main thread doesn't touch the manager until the
    // background thread has finished.
    std::printf("Importing files with faults in a background thread.\n");
    std::future<bool> result = std::async(std::launch::async, ImportAll, manager, std::cref(folder));
    while (result.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready) {
        // Handle the events of your window here.
    }
    const bool isRead = result.get();

    manager->Destroy();
    return isWritten && isRead ? 0 : 1;
}
