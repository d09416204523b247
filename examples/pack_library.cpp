// A library of two woods is sent away: packed with its textures, and unpacked where the originals aren't.

#include <cstdio>
#include <filesystem>
#include <fstream>

#include <stdlib.h>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

void AddWood(KZemLibrary* library, const char* name, const std::string& picture)
{
    KZemTexture* texture = KZemTexture::Create(library, name);
    texture->SetFileName(picture.c_str());
    KZemSurfacePhong* wood = KZemSurfacePhong::Create(library, name);
    wood->GetDiffuseColor().ConnectSrcObject(texture);
}

void Print(const KZemLibrary& library)
{
    for (int i = 0; const KZemObject* object = library.GetShadingObject(i); ++i) {
        const auto* texture = KZemCheckedCast<KZemTexture>(object);
        if (!texture) continue;
        const KString file = texture->GetFileName();
        std::printf("  %s shows %s, %d bytes\n", texture->GetName(), file.Buffer(), int(GetFileSize(file)));
    }
}

bool Send(KZemSdkManager* manager, const std::string& folder)
{
    KZemLibrary* woods = KZemLibrary::Create(manager->GetUserLibraries(), "woods");
    // Two pictures of one name.
    for (const char* name : {"oak", "beech"}) {
        const std::string place = folder + "/" + name;
        std::filesystem::create_directory(place);
        std::ofstream(place + "/grain.png") << "the grain of " << name;
        AddWood(woods, name, place + "/grain.png");
    }
    std::printf("As it was built:\n");
    Print(*woods);

    const std::string package = folder + "/woods.zpk";
    KZemAssetWriter writer(*manager);
    if (!writer.WritePackagedReferenceLibrary(woods, package.c_str())) {
        std::fprintf(stderr, "%s\n", writer.GetLastErrorString());
        return false;
    }
    for (const char* name : {"/oak", "/beech"}) std::filesystem::remove_all(folder + name);

    KZemAssetReader reader(*manager);
    if (!reader.ReadPackagedLibrary(package.c_str(), (folder + "/elsewhere/woods.zem").c_str())) {
        std::fprintf(stderr, "%s\n", reader.GetLastErrorString());
        return false;
    }
    std::printf("\nAs it arrived:\n");
    Print(*reader.GetLibrary());
    return true;
}

}  // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "woods-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    KZemSdkManager* manager = KZemSdkManager::Create();
    const bool isDone = Send(manager, folder);
    manager->Destroy();
    std::filesystem::remove_all(folder);
    return isDone ? 0 : 1;
}
