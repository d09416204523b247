// Benchmarks of textures, asset libraries, images and user interfaces.

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

#include <tiffio.h>

#include "benchmarks/cases.h"
#include "benchmarks/scenes.h"
#include "tests/shading/textured_scene.h"
#include "tests/shading/ui/recording_host.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/asset_reader.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/io/external_doc_ref_listener.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/assets/asset_reference_context.h"
#include "zemfilesdk/shading/assets/library.h"
#include "zemfilesdk/shading/assets/memory_asset_library.h"
#include "zemfilesdk/shading/images/raw_image.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/material_converter.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/xliff.h"

using namespace zemsdk_vq_infra;

namespace {

// Moving textures between materials and layer elements.

enum EContent { ePolygons, eNodes, eInstances };

// With ePolygons, `count` is the number of polygons of a single mesh on a single node. Otherwise
// it is the number of nodes: with eNodes each has its own mesh of 12 polygons, with eInstances all
// share one.
TexturedScene* MakeTextured(EContent content, int count)
{
    auto* builder = new TexturedScene(KZemSdkManager::Create());
    const std::vector<KZemTexture*> textures = {builder->Texture("a"), builder->Texture("b")};
    KZemSurfaceMaterial* shared = builder->Material("shared");
    const int polygons = content == ePolygons ? count : 12;
    std::vector<int> alternating, byThrees;
    // Six polygons get 0, 1, 0, 1, 0, 1 in one list and -1, 0, 1, -1, 0, 1 in the other. The pairs
    // repeat only after six, so all six combinations of the two lists occur, even in a mesh of 12
    // polygons.
    for (int i = 0; i < polygons; ++i) {
        alternating.push_back(i % 2);
        byThrees.push_back(i % 3 - 1);
    }
    KZemMesh* mesh = nullptr;
    for (int i = 0; i < (content == ePolygons ? 1 : count); ++i) {
        // With eInstances only the first round gets here, and later nodes reuse that mesh. With
        // eNodes each round makes and paints a new one.
        if (!mesh || content != eInstances) {
            mesh = builder->Mesh(polygons, alternating);
            builder->Paint(mesh, 0, KZemLayerElement::eDiffuseTextures, textures, alternating);
            builder->Paint(mesh, 1, KZemLayerElement::eDiffuseTextures, textures, byThrees, 2);
            builder->UVs(mesh, 0, KZemLayerElement::eDiffuseTextures, "uv", 0);
        }
        // The second material is new for each node, so that even instances of one mesh differ in
        // their materials.
        builder->Node({mesh}, {shared, builder->Material("own")});
    }
    return builder;
}

/// Creates a case that measures one of the three steps of the material converter. `step` is its index.
/// Earlier steps are part of the preparation, so they aren't measured.
KCase Converting(const char* name, EContent content, int count, int step)
{
    // The outer closure is the preparation for a given size, and the KWork that it returns is what
    // gets measured. The closures copy the pointers, so scene and converter have to outlive this
    // call.
    return Growth(name, count, [=](int size) -> KWork {
        KZemScene* scene = MakeTextured(content, size)->scene;
        auto* converter = new KZemMaterialConverter(*scene->GetZemSdkManager());
        const std::vector<KWork> steps = {[=] { converter->ConnectTexturesToMaterials(*scene); },
                                          [=] { converter->AssignTexturesToLayerElements(*scene); },
                                          [=] { converter->RestoreScene(); }};
        // The steps build on each other and share one converter, so they run in order. For step 2,
        // connecting and assigning happen here and only RestoreScene is returned; for step 0
        // nothing runs beforehand.
        for (int i = 0; i < step; ++i) steps[size_t(i)]();
        return steps[size_t(step)];
    });
}

// Assets.

/// Creates materials that are assets. Each material is assigned to two nodes, and has two textures: one of
/// its own, and one that all materials share.
KZemScene* MakeAssets(int count)
{
    using Property = quillmar::platform::assets::IPropertyConstTable::IProperty;
    // The library manager is allocated and not deleted here, because the works that the callers
    // return still need it after this function has ended. It is registered through static
    // functions, so it isn't tied to one scene.
    auto* platform = new KZemMemoryAssetLibraryManager("");
    platform->AddSchema("Bitmap", "texture", {});
    // The names of the schemas and of the list "Maps" have to match the strings that makeAsset and
    // its calls use below.
    platform->AddSchema("Paint", "materialappearance", {{"Maps", Property::eReferenceList}});
    KZemSdkManager::SetQMARAssetLibraryManager(
        static_cast<quillmar::platform::assets::IAssetLibraryManager*>(platform));
    KZemSdkManager::SetQMARAssetLibraryRequest(platform->GetLibraryRequest());

    TexturedScene builder(KZemSdkManager::Create());
    // Marks an object as an asset by naming its schema in "BaseSchema", and returns its new "Maps"
    // property. Only the materials use the returned property; for textures it stays unconnected.
    const auto makeAsset = [](KZemObject* object, const char* schema) {
        KZemTypedProperty<KString>(KZemProperty::Create(object, "BaseSchema", DTString)).Set(schema);
        return KZemProperty::Create(object, "Maps", DTReference);
    };
    KZemTexture* shared = builder.Texture("shared");
    makeAsset(shared, "Bitmap");
    // Each round adds two assets, a material and its own texture, hence half of `count`. A count
    // of 10'000 gives 5000 materials, 5000 textures of their own, the shared texture and 10'000
    // nodes.
    for (int i = 0; i < count / 2; ++i) {
        KZemSurfaceMaterial* paint = builder.Material("paint");
        KZemTexture* own = builder.Texture("own");
        makeAsset(own, "Bitmap");
        KZemProperty maps = makeAsset(paint, "Paint");
        // Both textures are connected to the same property, which makes it a list of two
        // references.
        maps.ConnectSrcObject(own);
        maps.ConnectSrcObject(shared);
        for (int node = 0; node < 2; ++node) builder.Node({}, {paint});
    }
    return builder.scene;
}

// Building the scene and the context is preparation. The work writes the references into a scene
// that has none yet.
KWork WriteReferences(int count)
{
    KZemScene* scene = MakeAssets(count);
    auto* context = new KZemAssetReferenceContext(*scene->GetZemSdkManager());
    return [=] { context->WriteAssetReferences(scene); };
}

// The references are written during the preparation, by the same context that later restores the
// scene, since restoring undoes what that context wrote.
KWork RestoreReferences(int count)
{
    KZemScene* scene = MakeAssets(count);
    auto* context = new KZemAssetReferenceContext(*scene->GetZemSdkManager());
    context->WriteAssetReferences(scene);
    return [=] { context->RestoreAfterWrite(scene); };
}

// One context writes the references during the preparation and a second one reads them, so the
// reader can't draw on anything that the writer still remembers.
KWork ReadReferences(int count)
{
    KZemScene* scene = MakeAssets(count);
    (new KZemAssetReferenceContext(*scene->GetZemSdkManager()))->WriteAssetReferences(scene);
    return [=, context = new KZemAssetReferenceContext(*scene->GetZemSdkManager())] {
        context->ReadAssetReferences(scene);
    };
}

/// Moves assets from one library to another. Each asset has its own image file.
KWork ImportAssets(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    // Creates a folder and a library whose two document URLs point to "library.zem" inside it. The
    // path is made absolute, while the image paths set below are relative to the source folder.
    // The library file itself isn't written.
    const auto create = [manager](const char* name) {
        std::filesystem::create_directories(name);
        KZemLibrary* library = KZemLibrary::Create(manager, name);
        const KZemDocumentInfo& info = *library->GetDocumentInfo();
        for (const KZemProperty& url : {info.mDocumentUrl, info.mSrcDocumentUrl})
            KZemTypedProperty<KString>(url).Set((std::filesystem::absolute(name) / "library.zem").c_str());
        return library;
    };
    KZemLibrary* source = create("source");
    KZemLibrary* target = create("target");
    // All materials, videos and image files are called "wood", and only the numbered folders tell
    // the images apart. The text of each file is its number, so "source/7/wood.png" holds "7" and
    // no two files are equal, though none is a real picture.
    for (int i = 0; i < count; ++i) {
        const std::string folder = std::to_string(i);
        std::filesystem::create_directories("source/" + folder);
        std::ofstream("source/" + folder + "/wood.png") << i;
        KZemVideo* video = KZemVideo::Create(KZemSurfacePhong::Create(source, "wood"), "wood");
        KZemTypedProperty<zemURI>(video->FindProperty("Path")).Set(zemURI((folder + "/wood.png").c_str()));
    }
    return [=] { Require(target->ImportAssets(source), "assets stayed behind"); };
}

/// Opens a scene that uses materials from `count` libraries, which are opened as well.
KWork OpenSceneWithLibraries(int count)
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    // This is a global setting, and it has to be made before the first file is written below.
    KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Zem|COLLAPSE EXTERNALS", false);
    KZemScene* scene = KZemScene::Create(manager, "");
    for (int i = 0; i < count; ++i) {
        const std::string name = "wood" + std::to_string(i);
        KZemLibrary* library = KZemLibrary::Create(manager, name.c_str());
        KZemObject* material = KZemSurfacePhong::Create(library, name.c_str());
        // The library is saved before its material is cloned into the scene, so that a file exists
        // which the scene can refer to.
        WriteScene(library, name + ".zem");
        library->CloneAsset(material, scene);
    }
    WriteScene(scene, "room.zem");
    // Nothing of the preparation stays in memory. The work has to get the room and its libraries
    // from the files, with a new manager.
    manager->Destroy();
    return [=] {
        KZemSdkManager* opening = KZemSdkManager::Create();
        KZemScene* room = KZemScene::Create(opening, "");
        KZemExternalDocRefListener listener(*opening, "room.zem");
        // The handler must be bound before the room is read, or it would miss the events raised
        // while reading.
        listener.BindHandler(*room, &KZemExternalDocRefListener::HandleEvent);
        ReadScene(room, "room.zem");
        // The null pointer is never followed. Its type alone tells GetSrcObjectCount to count
        // libraries.
        constexpr const KZemLibrary* kLibraries = nullptr;
        Require(opening->GetSrcObjectCount(kLibraries) >= count, "libraries are missing");
    };
}

/// Writes a library with 200 MB of images. The images consist of random bytes, so they can't be compressed.
void MakeLibrary()
{
    std::string picture(10'000'000, ' ');
    std::minstd_rand random;
    // The generator has its default seed, so the bytes are the same in each run. They are made
    // once and written to all 20 files. Zip compresses each file on its own, so it gains nothing
    // from the repetition.
    for (char& byte : picture) byte = char(random() >> 8);
    std::filesystem::create_directory("wood.zmf");
    for (int i = 0; i < 20; ++i) std::ofstream("wood.zmf/" + std::to_string(i) + ".png") << picture;
    KZemSdkManager* manager = KZemSdkManager::Create();
    Require(KZemAssetWriter(*manager).WriteReferenceLibrary(KZemLibrary::Create(manager, ""), "wood.zem"),
            "no library");
}

// Needs the files from MakeLibrary. The package it writes is the input of both UnpackLibrary and
// the unzip command.
void PackLibrary()
{
    Require(KZemAssetWriter(*KZemSdkManager::Create()).PackageReferenceLibrary("wood.zem", "wood.zpk"),
            "no package");
}

void UnpackLibrary()
{
    Require(KZemAssetReader(*KZemSdkManager::Create()).ReadPackagedLibrary("wood.zpk", "to.zem"),
            "the package isn't read");
}

// Makes the files at once, as preparation, and passes the work through unchanged. The works that
// unpack need `isPacked`, as they start from "wood.zpk".
KWork OnLibrary(const KWork& work, bool isPacked)
{
    MakeLibrary();
    if (isPacked) PackLibrary();
    return work;
}

// Only the pointer is captured, so the text has to live until the work runs, as string literals
// do. A command that returns anything but 0 fails the case.
KWork Run(const char* command)
{
    return [command] { Require(std::system(command) == 0, command); };
}

// Images.

constexpr int kSide = 1024;

KZemRawImage* MakeImage()
{
    KZemRawImage* image = KZemRawImage::Create(KZemSdkManager::Create(), "");
    image->Init({}, kSide, kSide);
    auto* bytes = static_cast<unsigned char*>(image->LockWrite());
    // Four bytes to a pixel. The shift comes after the product, so byte 1024 becomes 1'048'576 >>
    // 13 = 128. The cast keeps the lowest eight bits, which gives a varied picture that is the
    // same for each image.
    for (size_t i = 0; i < size_t(kSide) * kSide * 4; ++i) bytes[i] = static_cast<unsigned char>(i * i >> 13);
    return image;
}

/// Copies the first `width` columns of an image. Only the full width can be copied as a single block of
/// memory.
KWork CopyTile(int width)
{
    // Both images are made once, when the closure is created, so the repetitions measure copying
    // alone. A width of 1023 leaves out one column and thereby forces a copy row by row.
    return Repeat(
        200, [=, from = MakeImage(), to = MakeImage()] { from->ReadTile(to, 0, 0, 0, 0, width, kSide); });
}

KWork CopyImageBytes()
{
    // Copies 1024 * 1024 * 4 = 4'194'304 bytes in one block. It also serves as the measure for the
    // tile of 1023 columns, which is only a thousandth smaller.
    return Repeat(200, [from = MakeImage(), to = MakeImage()] {
        std::memcpy(to->LockWrite(), from->LockRead(), size_t(kSide) * kSide * 4);
    });
}

KWork LoadTiff(bool byLibrary)
{
    KZemRawImage* image = MakeImage();
    // Saving is part of the preparation for both variants, so that both read the same picture.
    Require(image->Save("a.tif"), "no picture");
    if (byLibrary) return Repeat(20, [image] { image->Load("a.tif"); });
    // The buffer is allocated anew in each repetition. Rows are asked for from the top down, and
    // the last argument makes libtiff stop at the first error.
    return Repeat(20, [] {
        std::vector<uint32_t> raster(kSide * kSide);
        TIFF* file = TIFFOpen("a.tif", "r");
        TIFFReadRGBAImageOriented(file, kSide, kSide, raster.data(), ORIENTATION_TOPLEFT, 1);
        TIFFClose(file);
    });
}

KCase Resizing(const char* name, int size, EScalingFilterMode mode)
{
    // Makes the work for one direction. The closures below hold a copy of it, because they are
    // called after Resizing has returned. Height comes first and width second, as the names of the
    // cases say.
    const auto prepare = [=](bool isHeight) {
        return Repeat(10, [=, from = MakeImage(), to = MakeImage()] {
            isHeight ? from->ResizeImageHeight(to, size, mode) : from->ResizeImageWidth(to, size, mode);
        });
    };
    return {name, 2, [=] { return prepare(true); }, [=] { return prepare(false); }};
}

// Interfaces.

/// Describes a user interface with check boxes. Each check box enables and disables another widget.
RecordingHost* DescribeInterface(int widgets)
{
    auto* host = new RecordingHost(KZemSdkManager::Create());
    // Each round adds two widgets, so 10'000 means 5000 check boxes and 5000 numbers. Boxes with
    // an even number start checked, the others unchecked, so both outcomes of the dependency occur
    // when the interface is built.
    for (int i = 0; i < widgets / 2; ++i) {
        const std::string box = "Box" + std::to_string(i);
        host->Set(box, i % 2 == 0);
        host->Widget(host->page, "Boolean", {{"id", box}});
        KZemObject* switched = host->Widget(host->page, "Float", {{"id", "Size" + std::to_string(i)}});
        // The dependency is a child of the widget that it switches, not of the page, and finds its
        // check box by the id.
        host->Widget(switched, "Dependency", {{"on", box}, {"requires", "true"}, {"else", "disable"}});
    }
    return host;
}

KWork BuildInterface(int widgets)
{
    return [host = DescribeInterface(widgets)] { host->Build(); };
}

// Building is preparation here, as there must be an interface before it can be destroyed. The work
// can thus run only once for each preparation.
KWork DestroyInterface(int widgets)
{
    RecordingHost* host = DescribeInterface(widgets);
    host->Build();
    return [host] { host->builder.Destroy(host->ui); };
}

KWork SaveTexts(int count)
{
    KZemLocalization* texts = KZemLocalization::Create("fra");
    // The number makes each id and each text unique, so no message replaces another. The
    // translations contain letters beyond ASCII.
    for (int i = 0; i < count; ++i) {
        const std::string number = std::to_string(i);
        texts->AddLocalizedMessage(("widget" + number + ":tooltip").c_str(),
                                   ("The amount of light, " + number).c_str(),
                                   ("La quantité de lumière, " + number).c_str());
    }
    return [texts] { Require(SaveXLIFF(texts, "a.xlf"), "no texts"); };
}

KWork LoadTexts(bool byLibrary)
{
    // SaveTexts returns a work, and the second pair of parentheses runs it at once. Both variants
    // therefore start from the same file.
    SaveTexts(100'000)();
    if (byLibrary) return [] { Require(LoadXLIFF("fra", "a.xlf") != nullptr, "the texts aren't read"); };
    // Only parses the XML, without making a localization of it, as the measure for LoadXLIFF.
    return [] { Use(XmlHelper::getFileRootNode("a.xlf", 0, nullptr)); };
}

// The entries hold functions, not prepared works. The lambdas put off calls such as
// CopyTile(kSide), so that files and images are made when a case is prepared and not while this
// table is built.
const KCases kCases({
    Converting("texture/polygons to materials", ePolygons, 200'000, 0),
    Converting("texture/polygons to layers", ePolygons, 200'000, 1),
    Converting("texture/nodes to materials", eNodes, 2000, 0),
    Converting("texture/nodes to layers", eNodes, 2000, 1),
    Converting("texture/nodes restored", eNodes, 2000, 2),
    Converting("texture/instances to materials", eInstances, 2000, 0),
    Converting("texture/instances to layers", eInstances, 2000, 1),
    Converting("texture/instances restored", eInstances, 2000, 2),
    Growth("asset/write references", 10'000, WriteReferences),
    Growth("asset/restore after writing", 10'000, RestoreReferences),
    Growth("asset/read references", 10'000, ReadReferences),
    Growth("library/import assets", 2000, ImportAssets),
    Growth("library/open a scene of many", 1000, OpenSceneWithLibraries),
    {"library/pack, to zip", 1.5, [] { return OnLibrary(PackLibrary, false); },
     [] { return OnLibrary(Run("zip -q0rD a.zip wood.zem wood.zmf"), false); }},
    {"library/unpack, to unzip", 1.5, [] { return OnLibrary(UnpackLibrary, true); },
     [] { return OnLibrary(Run("unzip -qo wood.zpk -d other"), true); }},
    {"image/copy, to memcpy", 1.5, [] { return CopyTile(kSide); }, CopyImageBytes},
    {"image/copy a tile, to memcpy", 2, [] { return CopyTile(kSide - 1); }, CopyImageBytes},
    {"image/load, to libtiff", 1.5, [] { return LoadTiff(true); }, [] { return LoadTiff(false); }},
    Resizing("image/shrink in a box, height to width", 64, eBoxFilter),
    Resizing("image/shrink by Gauss, height to width", 64, eGaussianFilter),
    Resizing("image/enlarge in a box, height to width", 1500, eBoxFilter),
    Resizing("image/enlarge by Gauss, height to width", 1500, eGaussianFilter),
    Growth("interface/build", 10'000, BuildInterface),
    Growth("interface/destroy", 40'000, DestroyInterface),
    Growth("texts/save", 100'000, SaveTexts),
    {"texts/load, to parsing", 5, [] { return LoadTexts(true); }, [] { return LoadTexts(false); }},
});

}  // namespace
