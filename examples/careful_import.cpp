// Files that come from anywhere: what a host hears of each, and how it reads them while its window stays
// alive.

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <future>
#include <sstream>
#include <string>

#include <stdlib.h>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// A file with a password, and one that a full disk might have left.
bool WriteNativeFiles(KZemSdkManager* manager, const std::string& folder)
{
    // Options stay set, for all exports of the process.
    KZemIOSettings& options = KZemIOSettings::IOSettingsRef();
    options.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", true);
    options.SetStringProp("Export|AdvOptGrp|Zem|Password", "sesame");
    KZemScene* scene = KZemScene::Create(manager, "Cave");
    KZemNode::Create(scene->GetRootNode(), "treasure");
    KZemExporter* exporter = KZemExporter::Create(manager, "");
    const bool isWritten = exporter->Initialize((folder + "/locked.zem").c_str()) && exporter->Export(scene);
    if (!isWritten) std::fprintf(stderr, "locked.zem: %s\n", exporter->GetLastErrorString());
    options.SetBoolProp("Export|AdvOptGrp|Zem|Password_Enable", false);
    exporter->Destroy();
    scene->Destroy();
    if (!isWritten) return false;

    std::filesystem::copy(folder + "/locked.zem", folder + "/cut.zem");
    std::filesystem::resize_file(folder + "/cut.zem", std::filesystem::file_size(folder + "/cut.zem") / 2);
    return true;
}

void WriteForeignFiles(const std::string& folder)
{
    std::ofstream(folder + "/circle.hrl") << "0\nSECTION\n2\nENTITIES\n0\nCIRCLE\n10\n1\n0\nENDSEC\n0\nEOF\n";
    std::ofstream(folder + "/lines.dae") << R"(<COLLADA version="1.4.1">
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
    </COLLADA>)";
}

/// Problems that a user should see are collected in the manager's notification.
void PrintNotifications(KZemSdkManager* manager)
{
    KZemUserNotification* notification = manager->GetUserNotification();
    KZemUserNotificationFilteredIterator entries(*notification,
                                                 AccumulatorEntry::eError | AccumulatorEntry::eWarning);
    for (const AccumulatorEntry* entry = entries.First(); entry; entry = entries.Next()) {
        std::printf("    notification: %s\n", entry->GetDescription().Buffer());
        for (int i = 0; i < entry->GetDetailsCount(); ++i) {
            std::printf("      %s\n", entry->GetDetail(i)->Buffer());
        }
    }
    notification->InitAccumulator();
}

bool Read(KZemSdkManager* manager, const std::string& fileName)
{
    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    int format = importer->GetFileFormat();
    manager->GetIOPluginRegistry()->DetectFileFormat(fileName.c_str(), format);
    importer->SetFileFormat(format);

    const bool isRead = importer->Initialize(fileName.c_str()) && importer->Import(scene);
    std::printf("  %s: %s\n", ExtractFileName(fileName.c_str()).Buffer(), isRead ? "read" : "not read");
    // Also after a success: then something was left out.
    if (importer->GetLastErrorID() != KZemIO::eNoError)
        std::printf("    error %d: %s\n", importer->GetLastErrorID(), importer->GetLastErrorString());
    KString message;
    importer->GetMessage(message);
    std::istringstream lines(message.Buffer());
    for (std::string line; std::getline(lines, line);) std::printf("    message: %s\n", line.c_str());
    PrintNotifications(manager);

    importer->Destroy();
    scene->Destroy();
    return isRead;
}

bool ReadAll(KZemSdkManager* manager, const std::string& folder)
{
    for (const char* name : {"/missing.obj", "/cut.zem", "/circle.hrl", "/lines.dae", "/locked.zem"}) {
        Read(manager, folder + name);
    }
    KZemIOSettings::IOSettingsRef().SetStringProp("Import|AdvOptGrp|FileFormat|Zem|Password", "sesame");
    return Read(manager, folder + "/locked.zem");
}

}  // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "strangers-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    KZemSdkManager* manager = KZemSdkManager::Create();
    KZemUserNotification::Create(manager, "", "");
    const bool isWritten = WriteNativeFiles(manager, folder);
    WriteForeignFiles(folder);

    // The library starts no thread. Any thread may use a manager, but only one at a time: this one waits.
    std::future<bool> reading = std::async(std::launch::async, ReadAll, manager, folder);
    while (reading.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready) {
        // A window would handle its events here.
    }

    const bool isRead = reading.get();

    manager->Destroy();
    std::filesystem::remove_all(folder);
    return isWritten && isRead ? 0 : 1;
}
