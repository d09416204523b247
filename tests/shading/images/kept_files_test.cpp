#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/attributes/light.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

class KeptFiles : public ManagerFixture {
protected:
    /// Creates a scene that was read from a file in the given folder. The folder also contains "wood.png".
    KZemScene* NewScene(const std::string& name)
    {
        KZemScene* scene = KZemScene::Create(manager, "");
        SetFolder(*scene, name);
        return scene;
    }
    void SetFolder(KZemDocument& document, const std::string& name)
    {
        folder.Write(name + "/wood.png");
        KZemTypedProperty<KString> url(document.GetDocumentInfo()->mSrcDocumentUrl);
        url.Set((folder / (name + "/scene.zem")).c_str());
    }

    TemporaryFolder folder;
};

}  // namespace

TEST_F(KeptFiles, ImagesInNestedDocumentStayTheSameIfDocumentMoves)
{
    KZemScene* scene = nullptr;
    KZemDocument* library = nullptr;
    KZemDocument* inner = nullptr;
    KZemScene* other = NewScene("other");
    const struct {
        const char* what;
        std::function<void()> move;
    } cases[] = {
        {"to another scene", [&] { inner->SetDocument(other); }},
        {"out of its document", [&] { library->RemoveMember(inner); }},
        {"from a library that has its own file to the scene", [&] { inner->SetDocument(scene); }},
    };
    for (const auto& c : cases) {
        scene = NewScene("scene");
        library = KZemDocument::Create(scene, "");
        SetFolder(*library, "library");
        inner = KZemDocument::Create(library, "");
        KZemVideo* video = KZemVideo::Create(KZemDocument::Create(inner, ""), "");
        video->SetFileName("wood.png");
        c.move();
        EXPECT_EQ(video->GetFileName().Buffer(), folder / "library/wood.png") << c.what;
    }
}

TEST_F(KeptFiles, ReferenceClonesStillUseImagesOfOriginalsAfterTheyMove)
{
    KZemScene* scene = NewScene("scene");
    KZemTexture* texture = KZemTexture::Create(scene, "");
    texture->SetFileName("wood.png");
    KZemLight* light = KZemLight::Create(scene, "");
    light->FileName.Set("wood.png");
    // The folders "previous" and "next" contain other images with the same name.
    KZemDocument* inner = KZemDocument::Create(NewScene("previous"), "");
    const KZemTexture* textureClone = texture->TypedClone(inner, KZemObject::eReferenceClone);
    const KZemLight* lightClone = light->TypedClone(inner, KZemObject::eReferenceClone);
    inner->SetDocument(NewScene("next"));
    EXPECT_EQ(textureClone->GetFileName().Buffer(), folder / "scene/wood.png");
    EXPECT_EQ(lightClone->FileName.Get().Buffer(), folder / "scene/wood.png");
}
