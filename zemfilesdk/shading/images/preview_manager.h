#pragma once

#include <memory>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/preview_generator.h"

namespace zemsdk_vq_infra {

/// Manages the previews that are in use, and the factories that create preview generators.
///
/// Each SDK manager has a preview manager, which `KZemSdkManager::GetPreviewManager` returns. Preview
/// managers aren't thread-safe. The library itself doesn't register any factories.
class ZEMSDK_API KZemPreviewManager {
public:
    /// Special values for the position or the index of a factory.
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
    /// Removes a factory from the list of the class. If the list contains the factory several times, removes
    /// only the first entry. Returns false if the list doesn't contain the factory.
    bool UnregisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory, const kZemClassId& classId);

    // Finding the factories of a class. If `recursive` is true, the functions also find the factories of its
    // base classes. These have lower indices than the factories of the class itself. The indices
    // `eFirstPosition` and `eLastPosition` are special: they mean the first or last factory of the class
    // itself. If the class has no factories and `recursive` is true, they mean the first or last factory of
    // the nearest base class that has some.

    int GetPreviewGeneratorFactoryCount(const kZemClassId& classId, bool recursive = true) const;
    KZemPreviewGeneratorFactory* GetPreviewGeneratorFactory(const kZemClassId& classId, int index,
                                                            bool recursive = true) const;
    /// Creates a generator for previews of the object. `descriptor` is the type of the previews. If several
    /// factories support this type, uses the last one. Returns null if no factory supports it.
    KZemPreviewGenerator* GetPreviewGenerator(const KZemObject* object,
                                              const KZemPreviewDescriptor& descriptor,
                                              bool recursive = true) const;

protected:
    // Previews, for use by the generators. Each preview has an index, which can change when any preview is
    // registered or released. Functions that return an index return -1 if the preview doesn't exist.

    int FindPreview(KZemPreviewGenerator* generator, const KZemObject* target,
                    const KZemSwatchScene* swatchScene) const;
    /// Adds a preview, and returns its index. The reference count of the preview is 0 until you call
    /// `RefPreview`.
    int RegisterPreview(const KZemObject* target, KZemPreviewGenerator* generator,
                        const KZemSwatchScene* swatchScene, KZemObject* preview);
    bool RefPreview(int index);
    /// Decrements the reference count of a preview. When the count becomes 0, removes the preview from the
    /// manager, and calls `SpecificDestroyPreview` of the generator.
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
