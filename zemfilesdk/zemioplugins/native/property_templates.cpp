#include "zemfilesdk/zemioplugins/native/property_templates_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int32_t kLastFlag = 0x8000;

}  // namespace

bool KPropertyTemplateMap::Contains(const kZemClassId& classId) const
{
    return mTemplates.count(classId.GetClassIdInfo()) != 0;
}

void KPropertyTemplateMap::Add(const kZemClassId& classId, KZemObject* templateObject)
{
    KTemplate added{std::unique_ptr<KZemObject, KDestroy>(templateObject), {}};
    for (KZemProperty property = templateObject->GetFirstProperty(); property.IsValid();
         property = templateObject->GetNextProperty(property)) {
        int32_t flags = 0;
        for (int32_t flag = 1; flag <= kLastFlag; flag <<= 1) {
            if (property.ModifiedFlag(ZemPropertyFlags::eZemPropertyFlags(flag))) flags |= flag;
        }
        const bool hasValue = property.GetValueInheritType() == eInheritTypeLocal;
        // A compound holds no value, but what lies below it needs it.
        const bool isAddedCompound =
            property.GetChild().IsValid() && !templateObject->GetClassRootProperty()
                                                  .FindHierarchical(property.GetHierarchicalName())
                                                  .IsValid();
        if (!hasValue && !flags && !isAddedCompound) continue;

        const KZemProperty parent = property.GetParent();
        added.mOverrides.push_back({property, property.GetHierarchicalName(),
                                    parent.IsRoot() ? KString() : parent.GetHierarchicalName(), hasValue,
                                    flags});
    }
    mTemplates.emplace(classId.GetClassIdInfo(), std::move(added));
}

bool KPropertyTemplateMap::ApplyTo(KZemObject* object) const
{
    if (!object) return false;
    const auto found = mTemplates.find(object->GetRuntimeClassId().GetClassIdInfo());
    if (found == mTemplates.end()) return false;

    KZemProperty& root = object->GetRootProperty();
    root.BeginCreateOrFindProperty();
    for (const KOverride& entry : found->second.mOverrides) {
        KZemProperty model = entry.mProperty;
        KZemProperty property = root.FindHierarchical(entry.mName);
        if (!property.IsValid()) {
            KZemProperty::Create(
                entry.mParentName.IsEmpty() ? root : root.FindHierarchical(entry.mParentName), model);
            continue;
        }
        if (entry.mHasValue && !property.Modified()) property.CopyValue(model);
        for (int32_t bit = 1; bit <= entry.mFlags; bit <<= 1) {
            const auto flag = ZemPropertyFlags::eZemPropertyFlags(bit);
            if ((entry.mFlags & bit) && !property.ModifiedFlag(flag))
                property.ModifyFlag(flag, model.GetFlag(flag));
        }
    }
    root.EndCreateOrFindProperty();
    return true;
}

}  // namespace zemsdk_vq_infra::native
