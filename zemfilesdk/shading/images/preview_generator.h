#pragma once

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/preview_descriptor.h"

namespace zemsdk_vq_infra {

class KZemSwatchScene;

/// Base class of preview generators. A generator creates a preview, such as a small image, of one object: its
/// target.
///
/// Generators with equal settings can share a preview until the target changes, if they have the same class,
/// the same target and the same swatch scene (a small scene that is used to render previews). `Compare`
/// compares the settings, and `Clone` copies them. Both functions consider only properties, so a subclass has
/// to store its settings in properties, or override both functions.
///
/// This class is abstract, so `KZemPreviewGenerator::Create` returns null.
class ZEMSDK_API KZemPreviewGenerator : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemPreviewGenerator);

public:
    /// A callback that returns true to cancel the generation of a preview. Slow generators call it regularly.
    /// It can be null.
    using AbortCallback = bool (*)();

    /// Returns a preview of the target. If a preview exists and the target hasn't changed since its creation,
    /// returns the existing preview. Call `ReleasePreview` once for each call of this function, even if
    /// several calls return the same preview.
    ///
    /// Returns null if the generator has no target, or if no preview could be created.
    const KZemObject* GetPreview(AbortCallback abort = nullptr);
    /// Releases a preview that `GetPreview` has returned. The last release destroys the preview.
    ///
    /// Returns false if the object isn't a preview that is in use. Otherwise returns the result of
    /// `SpecificReleasePreview`. The preview is released even if this result is false.
    bool ReleasePreview(const KZemObject* preview);

    // Functions that subclasses override.

    /// Creates a preview of the target. Returns null if this fails, or if `abort` returns true.
    virtual KZemObject* GeneratePreview(AbortCallback abort) = 0;
    /// `ReleasePreview` calls this function, and returns its result. The default implementation returns true.
    virtual bool SpecificReleasePreview(const KZemObject* preview);
    /// Destroys a preview. Called on the generator that releases the preview last, even if another generator
    /// has created the preview.
    virtual bool SpecificDestroyPreview(KZemObject* preview);

    // Cloning and comparing.

    /// Creates a deep clone with the same properties and values, but without the target and the swatch scene.
    /// Returns null if `type` isn't `eDeepClone`.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    /// Whether the properties of both objects have the same names, data types and values. If one object has
    /// additional properties at the end, these are ignored.
    bool Compare(KZemObject* other, eZemCompare how = eCompareProperties) override;

    KZemPreviewGenerator& operator=(const KZemPreviewGenerator&) = delete;

protected:
    // Target and swatch scene. The generator doesn't own these objects. If one of them is destroyed, its
    // getter returns null.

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

/// Base class of factories that create preview generators. A host owns its factories, and registers them with
/// `KZemPreviewManager::RegisterPreviewGeneratorFactory`.
class ZEMSDK_API KZemPreviewGeneratorFactory {
public:
    virtual ~KZemPreviewGeneratorFactory();

    virtual bool CanGeneratePreviewFor(const KZemObject* object, const KZemPreviewDescriptor& descriptor) = 0;
    /// Creates a generator without a target. `CreatePreviewGenerator` calls this function, and then sets the
    /// target.
    virtual KZemPreviewGenerator* CreateSpecificPreviewGenerator(const KZemObject* object,
                                                                 const KZemPreviewDescriptor& descriptor) = 0;

    /// Creates a generator with `object` as its target. Returns null if the factory can't create this type of
    /// preview for the object.
    KZemPreviewGenerator* CreatePreviewGenerator(const KZemObject* object,
                                                 const KZemPreviewDescriptor& descriptor,
                                                 const KZemSwatchScene* swatchScene = nullptr);
};

}  // namespace zemsdk_vq_infra
