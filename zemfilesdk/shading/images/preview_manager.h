#pragma once

#include <memory>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/preview_generator.h"

namespace zemsdk_vq_infra {

/// Manages the previews that are in use, and the factories that create preview generators.
///
/// Each SDK manager has a preview manager, which `KZemSdkManager::GetPreviewManager` returns. It isn't
/// thread-safe. The library itself doesn't register any factories.
class ZEMSDK_API KZemPreviewManager {
public:
    /// Values that can be passed instead of the position or index of a factory.
    enum EPosition : int { eFirstPosition = -3, eLastPosition = -2 };

    explicit KZemPreviewManager(KZemSdkManager& manager);
    ~KZemPreviewManager();
    KZemPreviewManager(const KZemPreviewManager&) = delete;
    KZemPreviewManager& operator=(const KZemPreviewManager&) = delete;

    /// Registers a factory for the objects of a class. Each class has its own list of factories, into which
    /// the factory is inserted at `position`. The caller continues to own the factory.
    ///
    /// Returns false if the factory is null, or if the position is outside of the list.
    bool RegisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory, const kZemClassId& classId,
                                         int position = eLastPosition);
    /// Removes a factory from the list of this class. If the factory is registered several times, removes
    /// only the first entry. Returns false if it isn't in the list.
    bool UnregisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory, const kZemClassId& classId);

    // Finding factories. If `recursive` is true, the functions also include the factories of base classes.
    // Factories of a base class come before those of classes that are derived from it. `eFirstPosition` and
    // `eLastPosition` then refer to the factories of a single class: the class itself, or its nearest base
    // class with factories.

    int GetPreviewGeneratorFactoryCount(const kZemClassId& classId, bool recursive = true) const;
    KZemPreviewGeneratorFactory* GetPreviewGeneratorFactory(const kZemClassId& classId, int index,
                                                            bool recursive = true) const;
    /// Creates a generator for a preview of the object. Tries the factories from last to first. Returns null
    /// if none of them can create such a preview.
    KZemPreviewGenerator* GetPreviewGenerator(const KZemObject* object,
                                              const KZemPreviewDescriptor& descriptor,
                                              bool recursive = true) const;

protected:
    // Previews, for use by the generators. An index is valid until a preview is registered or released. The
    // index -1 means that there is no preview. Previews that have been destroyed aren't found.

    int FindPreview(KZemPreviewGenerator* generator, const KZemObject* target,
                    const KZemSwatchScene* swatchScene) const;
    /// Adds a preview, and returns its index. Its reference count is 0, so call `RefPreview` after that.
    int RegisterPreview(const KZemObject* target, KZemPreviewGenerator* generator,
                        const KZemSwatchScene* swatchScene, KZemObject* preview);
    bool RefPreview(int index);
    /// Removes a reference to a preview. If it was the last one, removes the preview from the manager, and
    /// lets the generator destroy it.
    bool UnrefPreview(int index, KZemPreviewGenerator* generator);
    KZemObject* GetPreview(int index) const;
    int GetPreviewId(const KZemObject* preview) const;
    int GetRefCount(int index) const;

private:
    friend class KZemPreviewGenerator;

    struct KPrivate;
    std::unique_ptr<KPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
