// A host teaches the library a format of its own: star charts, a text with a name and a place on each line.
// Importers then read them like any other file.

#include <cstdio>
#include <fstream>
#include <string>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

class StarReader : public KZemReader {
public:
    using KZemReader::FileOpen;
    using KZemReader::KZemReader;

    bool FileOpen(char* name) override
    {
        mFile.open(name);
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

    bool Read(KZemDocument* document, KZemStreamOptions*) override
    {
        // Null, with the reason in the error, for a document that is no scene.
        KZemScene* scene = KZemFindScene(*this, document, IsFileOpen());
        if (!scene) return false;
        std::string name;
        KZemVector4 place;
        while (mFile >> name) {
            if (!(mFile >> place.x >> place.y >> place.z)) {
                GetError().SetLastErrorID(eFileCorrupted);
                return false;
            }
            KZemNode::Create(scene->GetRootNode(), name.c_str())->SetDefaultT(place);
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

/// The lists end with a null; each entry would be a format of its own.
void* DescribeStarReader(KZemReader::KInfoRequest request, int)
{
    static const char* extensions[] = {"stars", nullptr};
    static const char* descriptions[] = {"Star chart (*.stars)", nullptr};
    if (request == KZemReader::eInfoExtensions) return extensions;
    return request == KZemReader::eInfoDescriptions ? descriptions : nullptr;
}

}  // namespace

int main()
{
    const KString reserved = GetTempNameInDir(nullptr, "sky");
    const KString chart = reserved + ".stars";
    std::ofstream(chart.Buffer()) << "Polaris 0 433 0\nVega 12 19 11\n";

    KZemSdkManager* manager = KZemSdkManager::Create();
    int id = 0, count = 0;
    manager->GetIOPluginRegistry()->RegisterReader(CreateStarReader, DescribeStarReader, id, count);

    KZemScene* scene = KZemScene::Create(manager, "Sky");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    importer->SetFileFormat(id);
    const bool isRead = importer->Initialize(chart) && importer->Import(scene);
    std::printf("%s: %s\n", manager->GetIOPluginRegistry()->GetReaderFormatDescription(id),
                isRead ? "read" : importer->GetLastErrorString());
    for (int i = 0; i < scene->GetRootNode()->GetChildCount(); ++i) {
        KZemNode* star = scene->GetRootNode()->GetChild(i);
        const KZemVector4 place = star->GetGlobalFromDefaultTake().GetT();
        std::printf("  %s at %g %g %g\n", star->GetName(), place.x, place.y, place.z);
    }

    manager->Destroy();
    for (const KString& name : {chart, reserved}) KFile::Remove(name);
    return isRead ? 0 : 1;
}
