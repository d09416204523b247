#pragma once

#include <memory>

#include "zemfilesdk/core/class_id.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/preview_generator.h"

namespace zemsdk_vq_infra {

/// Keeps the factories of preview generators, class by class, and the previews that are in use. Each SDK
/// manager has one (`GetPreviewManager`), which one thread at a time may use. The library registers no
/// factory itself.
class ZEMSDK_API KZemPreviewManager {
public:
    /// Stand for a position or an index.
    enum EPosition : int { eFirstPosition = -3, eLastPosition = -2 };

    explicit KZemPreviewManager(KZemSdkManager& manager);
    ~KZemPreviewManager();
    KZemPreviewManager(const KZemPreviewManager&) = delete;
    KZemPreviewManager& operator=(const KZemPreviewManager&) = delete;

    /// The factory stays the caller's. False for null, and for a position outside the class's own list.
    bool RegisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory, const kZemClassId& classId,
                                         int position = eLastPosition);
    /// Takes it out of the class's own list, once.
    bool UnregisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory, const kZemClassId& classId);

    // With `recursive`, the factories of the ancestors count too and come first, the most distant one's in
    // front. The two named positions then mean the list of the nearest class that has a factory.

    int GetPreviewGeneratorFactoryCount(const kZemClassId& classId, bool recursive = true) const;
    KZemPreviewGeneratorFactory* GetPreviewGeneratorFactory(const kZemClassId& classId, int index,
                                                            bool recursive = true) const;
    /// A new generator from the last factory that can serve the object, or null.
    KZemPreviewGenerator* GetPreviewGenerator(const KZemObject* object,
                                              const KZemPreviewDescriptor& descriptor,
                                              bool recursive = true) const;

protected:
    // For the generators. An index is -1 for no preview, and is good until one is registered or released. A
    // preview that something else has destroyed is not found any more.

    int FindPreview(KZemPreviewGenerator* generator, const KZemObject* target,
                    const KZemSwatchScene* swatchScene) const;
    /// The new entry has no reference yet.
    int RegisterPreview(const KZemObject* target, KZemPreviewGenerator* generator,
                        const KZemSwatchScene* swatchScene, KZemObject* preview);
    bool RefPreview(int index);
    /// With the last reference the entry goes, and the generator destroys the preview.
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
