/*
 * Checks which objects ConnectVideos gives a video, and with which names. Each test builds one
 * object per table row in a shared document, calls ConnectVideos twice, and compares the text from
 * VideosOf with the row. The second call must change nothing: a further video would repeat its
 * names in the text, and an object without videos yields an empty text.
 */
#include "tests/shading/shading_fixture.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class DocumentVideos : public ManagerFixture {
protected:
    KZemDocument* document = KZemDocument::Create(manager, "");

    /// The name and both file names of each video that feeds the object.
    std::string VideosOf(const KZemObject* object)
    {
        std::string text;
        for (int i = 0; i < object->GetSrcObjectCount(KZemVideo::ClassId); ++i) {
            const auto* video = KZemCheckedCast<KZemVideo>(object->GetSrcObject(KZemVideo::ClassId, i));
            text += Text(video->GetName()) + "," + Text(video->GetFileName()) + "," +
                    Text(video->GetRelativeFileName());
            EXPECT_EQ(video->GetDocument(), document);
        }
        return text;
    }
};

/// An attribute that counts as one of the class of that name, and names a file.
class FileAttribute : public KZemNodeAttribute {
public:
    // The attribute reports the class ID found for `className`, although its C++ class is only a
    // KZemNodeAttribute. The table can thus switch between light and camera while the "FileName"
    // property stays the same.
    static FileAttribute* Create(KZemSdkManager& manager, const char* className, const char* fileName)
    {
        auto* attribute = new FileAttribute(manager, manager.FindClass(className));
        attribute->Construct(nullptr);
        manager.RegisterObject(attribute);
        KZemTypedProperty<KString>(KZemProperty::Create(attribute, "FileName", DTString)).Set(fileName);
        return attribute;
    }
    kZemClassId GetClassId() const override { return mClassId; }

private:
    FileAttribute(KZemSdkManager& manager, const kZemClassId& classId)
        : KZemNodeAttribute(manager, ""), mClassId(classId)
    {
    }
    kZemClassId mClassId;
};

}  // namespace

TEST_F(DocumentVideos, EachOriginalTextureWithANameGetsOne)
{
    // Either file name or the media name is enough for a video. The media name becomes the video's
    // name if set; otherwise it is the texture's name without its namespace, so "wall:brick" gives
    // "brick".
    const struct {
        const char *file, *relative, *media, *video;
    } cases[] = {
        {"", "", "", ""},
        {"/maps/a.png", "a.png", "", "brick,/maps/a.png,a.png"},
        {"", "a.png", "", "brick,,a.png"},
        {"", "", "clip", "clip,,"},
    };
    for (const auto& c : cases) {
        KZemTexture* texture = KZemTexture::Create(document, "wall:brick");
        texture->SetNameSpace("wall");
        texture->SetFileName(c.file);
        texture->SetRelativeFileName(c.relative);
        texture->SetMediaName(c.media);
        // The clone exists before the first call, so both calls meet it in the document and must
        // leave it without a video.
        const KZemTexture* reference = texture->TypedClone(document, KZemObject::eReferenceClone);
        document->ConnectVideos();
        document->ConnectVideos();
        EXPECT_EQ(VideosOf(texture), c.video);
        EXPECT_EQ(VideosOf(reference), "");
    }
}

TEST_F(DocumentVideos, TheNodeOfALightWithAFileGetsOne)
{
    document->SetDocumentInfo(KZemDocumentInfo::Create(manager, ""));
    KZemTypedProperty<KString>(document->GetDocumentInfo()->mDocumentUrl).Set("/show/scenes/stage.zem");
    // The relative name is computed from the document's folder: from /show/scenes, one step up and
    // into maps gives "..\maps\gobo.png". A file name without a folder leaves it empty. The camera
    // row shows that a "FileName" property alone isn't enough.
    const struct {
        const char *className, *file, *video;
    } cases[] = {
        {"KZemLight", "", ""},
        {"KZemLight", "gobo.png", "gobo.png,gobo.png,"},
        {"KZemLight", "/show/maps/gobo.png", "gobo.png,/show/maps/gobo.png,..\\maps\\gobo.png"},
        {"KZemCamera", "plate.png", ""},
    };
    for (const auto& c : cases) {
        KZemNode* node = KZemNode::Create(document, "");
        node->SetNodeAttribute(FileAttribute::Create(*manager, c.className, c.file));
        document->ConnectVideos();
        document->ConnectVideos();
        EXPECT_EQ(VideosOf(node), c.video);
    }
}
