#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/preview_descriptor.h"

namespace zemsdk_vq_infra {

class KZemSwatchScene;

/// The base of what makes a picture of an object, its target. It is abstract: `Create` gives null.
///
/// Generators of one class that compare equal share the previews of an unchanged target, through the preview
/// manager of their SDK manager. So a subclass keeps its settings in properties, or overrides `Compare` and
/// `Clone`.
class ZEMSDK_API KZemPreviewGenerator : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemPreviewGenerator);

public:
    /// A slow generator asks it now and then, and gives up on true. It may be null.
    using AbortCallback = bool (*)();

    /// The preview that exists for the target as it is now, or else a new one. Each that is not null is given
    /// back with `ReleasePreview`. Null without a target.
    const KZemObject* GetPreview(AbortCallback abort = nullptr);
    /// The last release destroys the preview. False for an object that is no preview, or no longer one; else
    /// the answer of `SpecificReleasePreview`, which doesn't keep the preview from being released.
    bool ReleasePreview(const KZemObject* preview);

    // What a subclass supplies.

    /// A new preview, or null.
    virtual KZemObject* GeneratePreview(AbortCallback abort) = 0;
    /// Told of every release.
    virtual bool SpecificReleasePreview(const KZemObject* preview);
    /// Called on the generator that releases last, which need not be the one that made the preview.
    virtual bool SpecificDestroyPreview(KZemObject* preview);

    // The object.

    /// Deep clones only. A clone has the properties with their values, but no target and no swatch scene.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Whether the properties agree in name, data type and value, as far as both objects have any.
    bool Compare(KZemObject* other, eZemCompare how = eCompareProperties) override;

    KZemPreviewGenerator& operator=(const KZemPreviewGenerator&) = delete;

protected:
    // The generator owns neither. Each is null once it has been destroyed.

    void SetTarget(const KZemObject* target);
    const KZemObject* GetTarget() const;
    void SetSwatchScene(const KZemSwatchScene* scene);
    KZemSwatchScene* GetOptionalSwatchScene() const;

private:
    friend class KZemPreviewGeneratorFactory;
    friend class KZemPreviewManager;

    bool DestroyPreview(KZemObject* preview) { return SpecificDestroyPreview(preview); }

    KZemWeakPointer<KZemObject> mTarget;
    KZemWeakPointer<KZemSwatchScene> mSwatchScene;
};

/// Tells which previews it can make of which objects, and makes the generators. The host owns its factories,
/// and registers them with the preview manager.
class ZEMSDK_API KZemPreviewGeneratorFactory {
public:
    virtual ~KZemPreviewGeneratorFactory();

    virtual bool CanGeneratePreviewFor(const KZemObject* object, const KZemPreviewDescriptor& descriptor) = 0;
    /// A new generator, which has no target yet.
    virtual KZemPreviewGenerator* CreateSpecificPreviewGenerator(const KZemObject* object,
                                                                 const KZemPreviewDescriptor& descriptor) = 0;

    /// A new generator with the object as its target; null when the factory can't serve it.
    KZemPreviewGenerator* CreatePreviewGenerator(const KZemObject* object,
                                                 const KZemPreviewDescriptor& descriptor,
                                                 const KZemSwatchScene* swatchScene = nullptr);
};

}  // namespace zemsdk_vq_infra
