#pragma once

#include <memory>
#include <string>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// The ids of the native writers, of version 7 unless the name says another. Version 5 has no id: its writer
/// serves hosts that open the file themselves.
enum EForm : int { eBinary6, eText6, eEncrypted6, eBinary, eText, eEncrypted, eBinary5 = 1000, eText5 };

/// A manager of its own with one scene.
class TestScene {
public:
    /// Fills the scene with something of every kind that a file holds.
    void AddTestContent();
    /// A part of that.
    void AddSurfaces();
    /// Of a furnished scene, as readers of version 6 leave them. Each of these materials gets a name.
    void MoveTexturesToMaterials();
    /// Adds to a furnished scene: clones, objects of nested and other documents, the viewer's cameras.
    void AddBorrowedObjects();

    /// The text of the error, empty after a clean success.
    std::string Save(const std::string& fileName, EForm form, bool withMedia = false) const;
    std::string Load(const std::string& fileName);

    const std::unique_ptr<KZemSdkManager, void (*)(KZemSdkManager*)> mManager{
        KZemSdkManager::Create(), [](KZemSdkManager* manager) { manager->Destroy(); }};
    KZemScene* mScene = KZemScene::Create(mManager.get(), "studio");
};

}  // namespace zemsdk_vq_infra
