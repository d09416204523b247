// Packs a library of materials and their textures into a single file, and unpacks it in another folder.
//
// Usage: build/examples/bin/pack_library

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include <stdlib.h>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

void AddMaterial(KZemLibrary* library, const char* name, const std::string& image)
{
    KZemTexture* texture = KZemTexture::Create(library, name);
    texture->SetFileName(image.c_str());
    KZemSurfacePhong* material = KZemSurfacePhong::Create(library, name);
    material->GetDiffuseColor().ConnectSrcObject(texture);
}

void PrintTextures(const KZemLibrary& library)
{
    for (int i = 0; const KZemObject* object = library.GetShadingObject(i); ++i) {
        const auto* texture = KZemCheckedCast<KZemTexture>(object);
        if (!texture) continue;
        const KString file = texture->GetFileName();
        std::printf("  %s: %s, %d bytes\n", texture->GetName(), file.Buffer(), int(GetFileSize(file)));
    }
}

bool PackAndUnpack(KZemSdkManager* manager, const std::string& folder)
{
    // The two images have the same file name, in different folders. The package keeps both.
    KZemLibrary* library = KZemLibrary::Create(manager->GetUserLibraries(), "woods");
    for (const char* name : {"oak", "beech"}) {
        const std::string imageFolder = folder + "/" + name;
        std::filesystem::create_directory(imageFolder);
        std::ofstream(imageFolder + "/grain.png") << "the image of " << name;
        AddMaterial(library, name, imageFolder + "/grain.png");
    }
    std::printf("Textures of the original library:\n");
    PrintTextures(*library);

    const std::string package = folder + "/woods.zpk";
    KZemAssetWriter writer(*manager);
    if (!writer.WritePackagedReferenceLibrary(library, package.c_str())) {
        std::fprintf(stderr, "%s: %s\n", package.c_str(), writer.GetLastErrorString());
        return false;
    }
    std::printf("Packed into %s\n", package.c_str());

    // Delete the original images, as if the package was unpacked on another computer.
    for (const char* name : {"/oak", "/beech"}) std::filesystem::remove_all(folder + name);
    KZemAssetReader reader(*manager);
    if (!reader.ReadPackagedLibrary(package.c_str(), (folder + "/unpacked/woods.zem").c_str())) {
        std::fprintf(stderr, "%s: %s\n", package.c_str(), reader.GetLastErrorString());
        return false;
    }
    std::printf("Textures of the unpacked library:\n");
    PrintTextures(*reader.GetLibrary());
    return true;
}

}  // namespace

int main()
{
    std::string folder = (std::filesystem::temp_directory_path() / "library-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    KZemSdkManager* manager = KZemSdkManager::Create();
    const bool isDone = PackAndUnpack(manager, folder);
    manager->Destroy();
    std::filesystem::remove_all(folder);
    return isDone ? 0 : 1;
}
