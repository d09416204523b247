// Adds a file format of your own, with a reader, a writer and an option. The example is a format for star
// charts: text files that contain the name and the position of a star on each line.
//
// Usage: build/examples/bin/own_format

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <iostream>
#include <locale>
#include <string>

#include "temporary_folder.h"
#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr const char* kScaleOption = "Import|AdvOptGrp|FileFormat|Stars|Scale";

class StarReader : public KZemReader {
public:
    using KZemReader::FileOpen;
    using KZemReader::KZemReader;

    bool FileOpen(char* fileName) override
    {
        mFile.imbue(std::locale::classic());  // reads "0.5" even if the host uses decimal commas
        // The library's file names are UTF-8. On Windows, streams would expect another encoding.
        mFile.open(std::filesystem::u8path(fileName));
        if (!mFile) GetError().SetLastErrorID(eFileNotOpened);
        return IsFileOpen();
    }
    bool FileClose() override
    {
        mFile.close();
        return true;
    }
    bool IsFileOpen() override { return mFile.is_open(); }
    KZemStreamOptions* GetReadOptions(bool) override { return nullptr; }

    /// Adds a node for each star.
    bool Read(KZemDocument* document, KZemStreamOptions*) override
    {
        // `KZemFindScene` returns null and sets the error if the document isn't a scene, or if no file is
        // open.
        KZemScene* scene = KZemFindScene(*this, document, IsFileOpen());
        if (!scene) return false;
        const double scale = KZemIOSettings::IOSettingsRef().GetDoubleProp(kScaleOption, 1);
        std::string name;
        KZemVector4 position;
        while (mFile >> std::quoted(name)) {
            if (!(mFile >> position.x >> position.y >> position.z)) {
                // The importer reports this text to the host, but with the error id `eUnidentifiedError`.
                GetError().SetLastError(eFileCorrupted, ("The position of " + name + " is missing.").c_str());
                return false;
            }
            KZemNode::Create(scene->GetRootNode(), name.c_str())->SetDefaultT(position * scale);
        }
        return true;
    }

private:
    std::ifstream mFile;
};

class StarWriter : public KZemWriter {
public:
    using KZemWriter::FileCreate;
    using KZemWriter::KZemWriter;

    bool FileCreate(char* fileName) override
    {
        mFile.imbue(std::locale::classic());  // writes "0.5" even if the host uses decimal commas
        mFile.precision(15);                  // the default is 6 digits
        mFile.open(std::filesystem::u8path(fileName));
        return IsFileOpen();
    }
    bool FileClose() override
    {
        mFile.close();
        return !mFile.fail();
    }
    bool IsFileOpen() override { return mFile.is_open(); }
    KZemStreamOptions* GetWriteOptions() override { return nullptr; }

    /// Writes the children of the root node. If `Write` returns false, the exporter restores the file that
    /// existed before.
    bool Write(KZemDocument* document, KZemStreamOptions*) override
    {
        KZemScene* scene = KZemFindScene(*this, document, IsFileOpen());
        if (!scene) return false;
        for (int i = 0; i < scene->GetRootNode()->GetChildCount(); ++i) {
            KZemNode* star = scene->GetRootNode()->GetChild(i);
            const KZemVector4 position = star->GetGlobalFromDefaultTake().GetT();
            mFile << std::quoted(star->GetName()) << ' ' << position.x << ' ' << position.y << ' '
                  << position.z << '\n';
        }
        return mFile.good();
    }

    // The exporter doesn't call these two functions, but every writer must define them.
    bool PreprocessScene(KZemScene&) override { return true; }
    bool PostprocessScene(KZemScene&) override { return true; }

private:
    std::ofstream mFile;
};

KZemReader* CreateStarReader(KZemSdkManager& manager, KZemImporter&, int, int pluginID)
{
    return new StarReader(manager, pluginID);
}

KZemWriter* CreateStarWriter(KZemSdkManager& manager, KZemExporter&, int, int pluginID)
{
    return new StarWriter(manager, pluginID);
}

/// Returns the extensions or the descriptions of the formats that the reader or writer supports. The lists
/// end with null.
template <class ReaderOrWriter>
void* GetStarInfo(typename ReaderOrWriter::KInfoRequest request, int)
{
    static const char* extensions[] = {"stars", nullptr};
    static const char* descriptions[] = {"Star chart (*.stars)", nullptr};
    if (request == ReaderOrWriter::eInfoExtensions) return extensions;
    return request == ReaderOrWriter::eInfoDescriptions ? descriptions : nullptr;
}

/// Adds the option that multiplies all positions of an imported file.
void AddStarOptions(KZemIOSettings& settings)
{
    // The library can call this function several times. Keep the value of an existing option.
    if (settings.GetProperty(kScaleOption).IsValid()) return;
    const KZemProperty parent = settings.GetProperty("Import|AdvOptGrp|FileFormat");
    const KZemProperty group = settings.AddPropertyGroup(parent, "Stars", DTString, "Star charts");
    const double scale = 1;
    settings.AddProperty(group, "Scale", DTDouble, "Scale", &scale, eZemDouble);
}

/// Adds the format to a manager.
void RegisterStars(KZemSdkManager& manager)
{
    KZemIOPluginRegistry& formats = *manager.GetIOPluginRegistry();
    int firstID = 0, count = 0;
    formats.RegisterReader(CreateStarReader, GetStarInfo<KZemReader>, firstID, count, AddStarOptions);
    formats.RegisterWriter(CreateStarWriter, GetStarInfo<KZemWriter>, firstID, count);
    formats.FillIOSettingsForReadersRegistered(KZemIOSettings::IOSettingsRef());  // calls AddStarOptions
}

}  // namespace

int main()
{
    const TemporaryFolder folder("stars");
    const std::string fileName = folder.Write("sky.stars", "Polaris 0 433 0\nVega 12 19 11\n");
    const std::string copyName = folder / "copy.stars";

    KZemSdkManager* manager = KZemSdkManager::Create();
    RegisterStars(*manager);
    KZemIOSettings::IOSettingsRef().SetDoubleProp(kScaleOption, 0.1);
    const KZemIOPluginRegistry& formats = *manager->GetIOPluginRegistry();

    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    importer->SetFileFormat(formats.FindReaderIDByExtension("stars"));
    const bool isRead = importer->Initialize(fileName.c_str()) && importer->Import(scene);
    if (!isRead) std::fprintf(stderr, "%s: %s\n", fileName.c_str(), importer->GetLastErrorString());

    KZemExporter* exporter = KZemExporter::Create(manager, "");
    exporter->SetFileFormat(formats.FindWriterIDByExtension("stars"));
    const bool isWritten = isRead && exporter->Initialize(copyName.c_str()) && exporter->Export(scene);
    if (isRead && !isWritten)
        std::fprintf(stderr, "%s: %s\n", copyName.c_str(), exporter->GetLastErrorString());
    if (isWritten) {
        std::cout << "Imported a star chart at a tenth of its size, and exported it again:\n"
                  << std::ifstream(std::filesystem::u8path(copyName)).rdbuf();
    }

    manager->Destroy();
    return isWritten ? 0 : 1;
}
