// Adds an importer for a file format of your own, with an option. As an example, star charts: text files that
// contain the name and the position of a star on each line.
//
// Usage: build/examples/bin/own_format

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include <stdlib.h>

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
        mFile.open(fileName);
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
        // Returns null and sets the error if the document isn't a scene.
        KZemScene* scene = KZemFindScene(*this, document, IsFileOpen());
        if (!scene) return false;
        const double scale = KZemIOSettings::IOSettingsRef().GetDoubleProp(kScaleOption, 1);
        std::string name;
        KZemVector4 position;
        while (mFile >> name) {
            if (!(mFile >> position.x >> position.y >> position.z)) {
                // The importer passes on this text, but replaces the id with its own `eUnidentifiedError`.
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

KZemReader* CreateStarReader(KZemSdkManager& manager, KZemImporter&, int, int pluginID)
{
    return new StarReader(manager, pluginID);
}

/// Returns the extensions or the descriptions of the formats that the reader supports. The lists end with
/// null.
void* GetStarReaderInfo(KZemReader::KInfoRequest request, int)
{
    static const char* extensions[] = {"stars", nullptr};
    static const char* descriptions[] = {"Star chart (*.stars)", nullptr};
    if (request == KZemReader::eInfoExtensions) return extensions;
    return request == KZemReader::eInfoDescriptions ? descriptions : nullptr;
}

/// Adds the option that multiplies all positions.
void AddStarOptions(KZemIOSettings& settings)
{
    // The library can call this function again. The option keeps its value then.
    if (settings.GetProperty(kScaleOption).IsValid()) return;
    const KZemProperty parent = settings.GetProperty("Import|AdvOptGrp|FileFormat");
    const KZemProperty group = settings.AddPropertyGroup(parent, "Stars", DTString, "Star charts");
    const double scale = 1;
    settings.AddProperty(group, "Scale", DTDouble, "Scale", &scale, eZemDouble);
}

bool ReadStars(KZemSdkManager* manager, const std::string& fileName)
{
    KZemIOPluginRegistry* formats = manager->GetIOPluginRegistry();
    int format = 0, count = 0;
    formats->RegisterReader(CreateStarReader, GetStarReaderInfo, format, count, AddStarOptions);
    KZemIOSettings& options = KZemIOSettings::IOSettingsRef();
    formats->FillIOSettingsForReadersRegistered(options);  // calls AddStarOptions
    options.SetDoubleProp(kScaleOption, 0.1);

    KZemScene* scene = KZemScene::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    importer->SetFileFormat(format);
    if (!importer->Initialize(fileName.c_str()) || !importer->Import(scene)) {
        std::printf("%s: %s\n", fileName.c_str(), importer->GetLastErrorString());
        return false;
    }
    std::printf("Imported a file in the new format \"%s\", at a tenth of its size:\n",
                formats->GetReaderFormatDescription(format));
    for (int i = 0; i < scene->GetRootNode()->GetChildCount(); ++i) {
        KZemNode* star = scene->GetRootNode()->GetChild(i);
        const KZemVector4 position = star->GetGlobalFromDefaultTake().GetT();
        std::printf("  %s at (%g, %g, %g)\n", star->GetName(), position.x, position.y, position.z);
    }
    return true;
}

}  // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "stars-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    const std::string fileName = folder + "/sky.stars";
    std::ofstream(fileName) << "Polaris 0 433 0\nVega 12 19 11\n";

    KZemSdkManager* manager = KZemSdkManager::Create();
    const bool isRead = ReadStars(manager, fileName);
    manager->Destroy();
    std::filesystem::remove_all(folder);
    return isRead ? 0 : 1;
}
