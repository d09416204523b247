#pragma once

#include <memory>
#include <string>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// The native formats, of version 7 unless the name contains another version. The values are the ids of the
/// writers, except for version 5: its writer has no id, so `TestScene::Save` calls it directly.
enum EForm : int { eBinary6, eText6, eEncrypted6, eBinary, eText, eEncrypted, eBinary5 = 1000, eText5 };

/// An SDK manager with a scene.
class TestScene {
public:
    /// Adds examples of the content that native files can contain.
    void AddTestContent();
    /// Adds surfaces, shapes and shadow planes. `AddTestContent` does this too.
    void AddSurfaces();
    /// Moves the textures of meshes to the materials, as the reader of version 6 does. Several materials then
    /// replace the material "red", so this function gives them different names. Call `AddTestContent` first.
    void MoveTexturesToMaterials();
    /// Adds the producer cameras, and reference clones of objects in this scene, a nested document and
    /// another root document. Call `AddTestContent` first.
    void AddCamerasAndClones();

    /// `Save` and `Load` return the error message. It is empty if there was neither an error nor a warning.
    std::string Save(const std::string& fileName, EForm form, bool withMedia = false) const;
    std::string Load(const std::string& fileName);

    const std::unique_ptr<KZemSdkManager, void (*)(KZemSdkManager*)> mManager{
        KZemSdkManager::Create(), [](KZemSdkManager* manager) { manager->Destroy(); }};
    KZemScene* mScene = KZemScene::Create(mManager.get(), "studio");
};

}  // namespace zemsdk_vq_infra
