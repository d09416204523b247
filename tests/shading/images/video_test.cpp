#include "zemfilesdk/shading/images/video.h"

#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class Video : public ManagerFixture {
protected:
    KZemVideo* video = KZemVideo::Create(manager, "clip");

    KZemTexture* TextureOf(KZemVideo* source)
    {
        KZemTexture* texture = KZemTexture::Create(manager, "");
        texture->ConnectSrcObject(source);
        return texture;
    }
};

template <class T>
std::string GetFileNames(const T* object)
{
    return Text(object->GetFileName()) + " " + Text(object->GetRelativeFileName());
}

}  // namespace

TEST_F(Video, NewVideoHasDefaultProperties)
{
    std::string values;
    for (const std::string& line : Describe(*video)) {
        values += line.substr(0, line.find(':')) + line.substr(line.find('=')) + " ";
    }
    // "name=value" for each property. The value of an enumeration is its label and the number of labels.
    EXPECT_EQ(values, "FrameRate=0 LastFrame=0 Width=0 Height=0 Path= StartFrame=0 StopFrame=0 PlaySpeed=0 "
                      "Offset=0 InterlaceMode=None/7 FreeRunning=0 Loop=0 AccessMode=Disk/3 ");
    EXPECT_EQ(video->mPath.GetPropertyDataType(), DTXRefUri);
    EXPECT_EQ(Text(video->GetTypeName()), "Clip");
}

TEST_F(Video, SetFileNameRejectsEmptyAndNullNames)
{
    KZemTexture* texture = TextureOf(video);
    video->SetFileName("/a.png");
    video->SetRelativeFileName("a.png");
    for (const char* name : {"", static_cast<const char*>(nullptr)}) {
        EXPECT_FALSE(video->SetFileName(name));
        EXPECT_FALSE(video->SetRelativeFileName(name));
        EXPECT_FALSE(texture->SetFileName(name));
        EXPECT_FALSE(texture->SetRelativeFileName(name));
    }
    EXPECT_EQ(GetFileNames(video), "/a.png a.png");
    EXPECT_EQ(GetFileNames(texture), "/a.png a.png");
}

TEST_F(Video, ConnectingVideoToTextureSetsFileNamesOfTexture)
{
    video->SetFileName("/a.png");
    KZemTexture* texture = KZemTexture::Create(manager, "");
    texture->SetFileName("/own.png");
    texture->SetRelativeFileName("own.png");
    texture->ConnectSrcObject(video);
    // `GetFileNames` returns the file name and the relative file name. The video has no relative file name,
    // so the texture keeps its own.
    EXPECT_EQ(GetFileNames(texture), "/a.png own.png");
    // The texture also stores the name of the video.
    EXPECT_EQ(Text(texture->GetMediaName()), "clip");
    // The video itself hasn't changed.
    EXPECT_EQ(GetFileNames(video), "/a.png ");
}

TEST_F(Video, ConnectingVideoToLightSetsFileNameOfLight)
{
    // `text` is the expected value of the light's property "FileName". This value is later written to scene
    // files unchanged, so relative paths already have the backslashes of these files. Absolute paths aren't
    // changed.
    for (const auto& [name, text] :
         {std::pair("maps/gobo.png", "maps\\gobo.png"), {"/a\\gobo.png", "/a\\gobo.png"}}) {
        video->SetFileName(name);
        KZemLight* light = KZemLight::Create(manager, "");
        light->SetFileName("/own.png");
        light->ConnectSrcObject(video);
        EXPECT_STREQ(light->GetFileName(), name);
        EXPECT_EQ(Text(light->FileName.Get()), text);
    }

    // An object that is neither a light nor a texture doesn't get the file name.
    KZemObject* other = KZemObject::Create(manager, "");
    const KZemTypedProperty<KString> fileName = KZemProperty::Create(other, KZemLight::sFileName, DTString);
    other->ConnectSrcObject(video);
    EXPECT_EQ(Text(fileName.Get()), "");
}

TEST_F(Video, TexturePassesNewFileNamesToVideoAndItsOtherTextures)
{
    KZemVideo* other = KZemVideo::Create(manager, "other");
    KZemTexture* first = TextureOf(video);
    KZemTexture* shared = TextureOf(other);
    // A texture passes its new file names to its first video, and the video passes them to all its textures.
    // `first` uses only `video`. `shared` uses `other` as its first video, and `video` as its second.
    shared->ConnectSrcObject(video);

    // This changes `video`, which changes `shared`. `GetFileNames` returns the file name and the relative
    // file name.
    first->SetFileName("/a.png");
    first->SetRelativeFileName("a.png");
    EXPECT_EQ(GetFileNames(video), "/a.png a.png");
    EXPECT_EQ(GetFileNames(shared), "/a.png a.png");
    // `other` still has neither a file name nor a relative file name.
    EXPECT_EQ(GetFileNames(other), " ");

    // This changes `other`, but not `video`.
    shared->SetFileName("/b.png");
    // `video` already has this name, so it doesn't pass the name to its textures again.
    EXPECT_TRUE(video->SetFileName("/a.png"));
    EXPECT_EQ(GetFileNames(shared), "/b.png a.png");
    EXPECT_EQ(GetFileNames(other), "/b.png ");
}

TEST_F(Video, FileNamesAreCaseSensitive)
{
    // A new file name is stored even if it differs from the old one only in case. This also applies to a
    // reference clone, which inherits the old name from its original.
    video->SetFileName("wood.png");
    video->SetRelativeFileName("wood.png");
    for (KZemVideo* changed : {video->TypedClone(nullptr, KZemObject::eReferenceClone), video}) {
        const KZemTexture* texture = TextureOf(changed);
        changed->SetFileName("Wood.png");
        changed->SetRelativeFileName("WOOD.png");
        EXPECT_EQ(GetFileNames(changed), "Wood.png WOOD.png");
        EXPECT_EQ(GetFileNames(texture), "Wood.png WOOD.png");
    }
}

TEST_F(Video, ClonesKeepSettingsAndSetFileNamesOfTheirTexture)
{
    video->SetFileName("/a.tif");
    video->SetRelativeFileName("a.tif");
    video->SetOriginalFilename("/a.png");
    video->SetOriginalFormat(false);
    video->ImageTextureSetMipMap(true);
    video->SetOffset(KTime(5));
    video->SetInterlaceMode(KZemVideo::eInterlaceFullOdd);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemTexture* texture = KZemTexture::Create(manager, "");
        // Connects the clone to the texture.
        const KZemVideo* clone = video->TypedClone(texture, type);
        EXPECT_EQ(Describe(*clone), Describe(*video));
        EXPECT_EQ(Text(clone->GetOriginalFilename()), "/a.png");
        EXPECT_FALSE(clone->GetOriginalFormat());
        EXPECT_TRUE(clone->ImageTextureGetMipMap());
        EXPECT_EQ(GetFileNames(texture), "/a.tif a.tif");
    }
    EXPECT_FALSE(video->TypedClone(nullptr, KZemObject::eNoClone));
}

TEST_F(Video, ResetClearsOriginalFileAndMipMapButKeepsRelativeFileName)
{
    video->SetRelativeFileName("a.tif");
    video->SetOriginalFilename("/a.png");
    video->SetOriginalFormat(false);
    video->ImageTextureSetMipMap(true);
    video->Reset();
    EXPECT_EQ(Text(video->GetOriginalFilename()), "");
    EXPECT_TRUE(video->GetOriginalFormat());
    EXPECT_FALSE(video->ImageTextureGetMipMap());
    // `GetFileNames` returns the file name, which was never set, and the relative file name.
    EXPECT_EQ(GetFileNames(video), " a.tif");
}

TEST_F(Video, AllVideosShareErrorRecord)
{
    video->GetError().ClearLastError();
    KZemVideo* other = KZemVideo::Create(manager, "");
    other->Reset();
    // `Reset` records no error.
    EXPECT_EQ(video->GetLastErrorID(), KZemVideo::eNoError);
    // The default take can't be removed. Both videos report this error.
    other->RemoveTakeNode(0);
    EXPECT_EQ(video->GetLastErrorID(), KZemVideo::eTakeNodeError);
    // The text of `eTakeNodeError`, whose value is 0.
    EXPECT_STREQ(video->GetError().GetErrorString(0), "Error");
}
