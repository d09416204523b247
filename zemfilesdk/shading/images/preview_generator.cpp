/*
 * Hands out previews of a target object and shares them through the preview manager's list.
 * `GetPreview` generates a preview only if the list has no match, and adds one reference either
 * way, which `ReleasePreview` takes back. The manager stores a `Clone` of the generator with each
 * preview and later passes generators to its `Compare`, so these two functions decide which
 * previews can be shared.
 */
#include "zemfilesdk/shading/images/preview_generator.h"

#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/images/preview_manager.h"
#include "zemfilesdk/shading/materials/swatch_scene.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemPreviewGenerator);

namespace {

/// Whether the property has a value. References and compound properties have none.
bool HasValue(const KZemProperty& property)
{
    const EZemType type = property.GetPropertyDataType().GetType();
    return type != eZemReference && type != eZemNone;
}

}  // namespace

KZemPreviewGenerator::KZemPreviewGenerator(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name)
{
}

KZemPreviewGenerator::~KZemPreviewGenerator() = default;

void KZemPreviewGenerator::SetTarget(const KZemObject* target)
{
    // The weak pointer holds a non-const type, so the cast drops `const` here, and `GetTarget`
    // adds it again for subclasses.
    mTarget = const_cast<KZemObject*>(target);
}

const KZemObject* KZemPreviewGenerator::GetTarget() const
{
    return mTarget.Get();
}

void KZemPreviewGenerator::SetSwatchScene(const KZemSwatchScene* scene)
{
    mSwatchScene = const_cast<KZemSwatchScene*>(scene);
}

KZemSwatchScene* KZemPreviewGenerator::GetOptionalSwatchScene() const
{
    return mSwatchScene.Get();
}

const KZemObject* KZemPreviewGenerator::GetPreview(AbortCallback abort)
{
    KZemPreviewManager& previews = GetZemSdkManager()->GetPreviewManager();
    int index = previews.FindPreview(this, GetTarget(), GetOptionalSwatchScene());
    if (index < 0) {
        KZemObject* preview = GeneratePreview(abort);
        index = previews.RegisterPreview(GetTarget(), this, GetOptionalSwatchScene(), preview);
        // A failed or cancelled generation also ends here, because `RegisterPreview` refuses a
        // null preview. If the preview exists but was refused, for example because there is no
        // target, no entry refers to it, so destroy it now.
        if (index < 0) {
            if (preview) DestroyPreview(preview);
            return nullptr;
        }
    }
    // A new entry starts with 0 references, so new and found previews are counted alike: the first
    // call makes the count 1, and a second call that finds the same preview makes it 2.
    previews.RefPreview(index);
    return previews.GetPreview(index);
}

bool KZemPreviewGenerator::ReleasePreview(const KZemObject* preview)
{
    KZemPreviewManager& previews = GetZemSdkManager()->GetPreviewManager();
    // A null or unknown preview has the index -1, whose reference count is 0, so it's rejected
    // before `SpecificReleasePreview` sees it.
    if (previews.GetRefCount(previews.GetPreviewId(preview)) < 1) return false;
    const bool released = SpecificReleasePreview(preview);
    // Get the index again: `SpecificReleasePreview` may have released other previews, which changes the
    // indices.
    previews.UnrefPreview(previews.GetPreviewId(preview), this);
    return released;
}

bool KZemPreviewGenerator::SpecificReleasePreview(const KZemObject*)
{
    return true;
}

bool KZemPreviewGenerator::SpecificDestroyPreview(KZemObject* preview)
{
    if (preview) preview->Destroy();
    return true;
}

KZemObject* KZemPreviewGenerator::Clone(KZemObject* container, ECloneType type) const
{
    if (type != eDeepClone) return nullptr;
    KZemPreviewGenerator* clone = KZemObjectBinding<KZemPreviewGenerator>::Keep(
        GetZemSdkManager()->CreateClass(GetClassId(), GetName()));
    if (!clone) return nullptr;

    const KZemProperty& root = GetRootProperty();
    for (KZemProperty own = root.GetFirstDescendent(); own.IsValid(); own = root.GetNextDescendent(own)) {
        // The parent is looked up by name in the clone, so this relies on the walk reaching each
        // parent before its children.
        const KZemProperty parent =
            own.IsChildOf(root) ? clone->GetRootProperty()
                                : clone->FindPropertyHierarchical(own.GetParent().GetHierarchicalName());
        KZemProperty copy = KZemProperty::Create(parent, own.GetName(), own.GetPropertyDataType());
        if (HasValue(own)) copy.CopyValue(own);
    }
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

bool KZemPreviewGenerator::Compare(KZemObject* other, eZemCompare)
{
    if (!other) return false;
    const KZemProperty& ownRoot = GetRootProperty();
    const KZemProperty& otherRoot = other->GetRootProperty();
    // Both trees are walked in step, so equal properties in a different order count as a
    // difference.
    for (KZemProperty own = ownRoot.GetFirstDescendent(), theirs = otherRoot.GetFirstDescendent();
         own.IsValid() && theirs.IsValid();
         own = ownRoot.GetNextDescendent(own), theirs = otherRoot.GetNextDescendent(theirs)) {
        // The value is compared last, so `CompareValue` runs only on properties with equal names
        // and data types.
        if (own.GetHierarchicalName() != theirs.GetHierarchicalName() ||
            own.GetPropertyDataType() != theirs.GetPropertyDataType() ||
            (HasValue(own) && !own.CompareValue(theirs))) {
            return false;
        }
    }
    return true;
}

KZemPreviewGeneratorFactory::~KZemPreviewGeneratorFactory() = default;

KZemPreviewGenerator* KZemPreviewGeneratorFactory::CreatePreviewGenerator(
    const KZemObject* object, const KZemPreviewDescriptor& descriptor, const KZemSwatchScene* swatchScene)
{
    if (!CanGeneratePreviewFor(object, descriptor)) return nullptr;
    KZemPreviewGenerator* generator = CreateSpecificPreviewGenerator(object, descriptor);
    if (generator) {
        // `CreateSpecificPreviewGenerator` runs before these calls, so a subclass can't read the
        // target through `GetTarget` while it creates the generator.
        generator->SetTarget(object);
        generator->SetSwatchScene(swatchScene);
    }
    return generator;
}

}  // namespace zemsdk_vq_infra
