// Packs a library of materials and their textures into a single file, and unpacks it in another folder.
//
// Usage: build/examples/bin/pack_library

#include <cstdio>
#include <string>

#include "temporary_folder.h"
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

bool PackAndUnpack(KZemSdkManager* manager, const TemporaryFolder& folder)
{
    // The two images have the same file name, in different folders. The package keeps both.
    KZemLibrary* library = KZemLibrary::Create(manager->GetUserLibraries(), "woods");
    for (const char* name : {"oak", "beech"}) {
        const std::string image = std::string(name) + "/grain.png";
        AddMaterial(library, name, folder.Write(image, std::string("the image of ") + name));
    }
    std::printf("Textures of the original library:\n");
    PrintTextures(*library);

    const std::string package = folder / "woods.zpk";
    KZemAssetWriter writer(*manager);
    if (!writer.WritePackagedReferenceLibrary(library, package.c_str())) {
        std::fprintf(stderr, "%s: %s\n", package.c_str(), writer.GetLastErrorString());
        return false;
    }
    std::printf("Packed into %s\n", package.c_str());

    // Delete the original images, as if the package was unpacked on another computer.
    for (const char* name : {"oak", "beech"}) KDirectoryRemove((folder / name).c_str(), true);
    KZemAssetReader reader(*manager);
    if (!reader.ReadPackagedLibrary(package.c_str(), (folder / "unpacked/woods.zem").c_str())) {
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
    const TemporaryFolder folder("library");
    KZemSdkManager* manager = KZemSdkManager::Create();
    const bool isDone = PackAndUnpack(manager, folder);
    manager->Destroy();
    return isDone ? 0 : 1;
}
