#include "zemfilesdk/zemioplugins/native/property_templates_p.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/zemioplugins/native/property_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int32_t kLastFlag = 0x8000;

/// Returns the properties that a new object has set itself. Leaves out the color of markers, which templates
/// must not replace.
std::vector<KZemProperty> ListOwnValues(KZemObject& object)
{
    const KZemProperty preset = GetPresetProperty(object);
    std::vector<KZemProperty> own;
    for (KZemProperty property = object.GetFirstProperty(); property.IsValid();
         property = object.GetNextProperty(property)) {
        if (property.GetValueInheritType() == eInheritTypeLocal && property != preset)
            own.push_back(property);
    }
    return own;
}

/// Whether the value is the default of the class, apart from the rounding errors in text files.
bool IsRoundedDefault(const KZemProperty& property, KZemObject& object)
{
    constexpr double kPrecision = 1e-14;
    const EZemType type = property.GetPropertyDataType().GetType();
    const int count = type == eZemDouble    ? 1
                      : type == eZemVector2 ? 2
                      : type == eZemVector3 ? 3
                      : type == eZemVector4 ? 4
                                            : 0;
    const KZemProperty usual =
        count ? object.GetClassRootProperty().FindHierarchical(property.GetHierarchicalName())
              : KZemProperty();
    double value[4], expected[4];
    if (!usual.IsValid() || !property.Get(value, type) || !usual.Get(expected, type)) return false;
    return std::equal(value, value + count, expected, [](double a, double b) {
        return a == b || std::abs(a - b) <= kPrecision * std::abs(b);
    });
}

}  // namespace

bool KPropertyTemplateMap::Contains(const kZemClassId& classId) const
{
    return mTemplates.count(classId.GetClassIdInfo()) != 0;
}

void KPropertyTemplateMap::Add(const kZemClassId& classId, KZemObject* templateObject,
                               const std::vector<KZemProperty>& propertiesSetOnCreation)
{
    KTemplate added{std::unique_ptr<KZemObject, KDestroy>(templateObject), {}};
    for (KZemProperty property = templateObject->GetFirstProperty(); property.IsValid();
         property = templateObject->GetNextProperty(property)) {
        int32_t flags = 0;
        for (int32_t flag = 1; flag <= kLastFlag; flag <<= 1) {
            if (property.ModifiedFlag(ZemPropertyFlags::eZemPropertyFlags(flag))) flags |= flag;
        }
        if (property.GetValueInheritType() == eInheritTypeLocal &&
            IsRoundedDefault(property, *templateObject))
            property.SetValueInheritType(eInheritTypeInherit);
        const bool hasValue = property.GetValueInheritType() == eInheritTypeLocal;
        // Compounds have no value, but their child properties can't be created without them.
        const bool isAddedCompound =
            property.GetChild().IsValid() && !templateObject->GetClassRootProperty()
                                                  .FindHierarchical(property.GetHierarchicalName())
                                                  .IsValid();
        const bool isSetOnCreation = std::find(propertiesSetOnCreation.begin(), propertiesSetOnCreation.end(),
                                               property) != propertiesSetOnCreation.end();
        if (!hasValue && !isSetOnCreation && !flags && !isAddedCompound) continue;

        const KZemProperty parent = property.GetParent();
        added.mOverrides.push_back({property, property.GetHierarchicalName(),
                                    parent.IsRoot() ? KString() : parent.GetHierarchicalName(), hasValue,
                                    isSetOnCreation, flags});
    }
    mTemplates.emplace(classId.GetClassIdInfo(), std::move(added));
}

bool KPropertyTemplateMap::ApplyTo(KZemObject* object) const
{
    if (!object) return false;
    auto found = mTemplates.find(object->GetRuntimeClassId().GetClassIdInfo());
    // If there is no template for the runtime class, use that of the C++ class.
    if (found == mTemplates.end()) found = mTemplates.find(object->GetClassId().GetClassIdInfo());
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
        const bool isFree = !property.Modified() || (entry.mIsSetOnCreation && !object->IsAReferenceTo());
        if (isFree && (entry.mHasValue || entry.mIsSetOnCreation)) property.CopyValue(model);
        for (int32_t bit = 1; bit <= entry.mFlags; bit <<= 1) {
            const auto flag = ZemPropertyFlags::eZemPropertyFlags(bit);
            if ((entry.mFlags & bit) && !property.ModifiedFlag(flag))
                property.ModifyFlag(flag, model.GetFlag(flag));
        }
    }
    root.EndCreateOrFindProperty();
    return true;
}

void ReadDefinitions(KZem& file, KZemSdkManager& manager, std::vector<KString>& typeNames,
                     KPropertyTemplateMap& templates, const std::function<void(KZemObject&)>& readProperties)
{
    const KReadBlock section(file, "Definitions");
    if (!section) return;

    std::unordered_set<std::string> known;
    for (const KString& typeName : typeNames) known.insert(typeName.Buffer());
    while (const KReadRecord objectType{file, "ObjectType"}) {
        const char* typeName = file.FieldReadS();
        if (!known.insert(typeName).second) continue;
        typeNames.emplace_back(typeName);

        const KReadBlock declared(file);
        if (!declared) continue;
        while (const KReadRecord record{file, "PropertyTemplate"}) {
            const kZemClassId classId = manager.FindClass(file.FieldReadS());
            if (!classId || templates.Contains(classId)) continue;
            const KReadBlock block(file);
            if (!block) continue;

            const KString name = KString(classId.GetName()) + "_TemplateObject";
            KZemPlug* made = manager.CreateClass(classId, name);
            if (KZemObject* object = KZemCheckedCast<KZemObject>(made)) {
                const std::vector<KZemProperty> propertiesSetOnCreation = ListOwnValues(*object);
                readProperties(*object);
                templates.Add(classId, object, propertiesSetOnCreation);
            } else if (made) {
                made->Destroy();
            }
        }
    }
}

void WritePropertyTemplate(KZem& file, kZemClassId classId, const char* blockName,
                           const std::function<void(KZemProperty&)>& writeProperty)
{
    const KZemPropertyHandle* handle = classId.GetRootClassDefaultPropertyHandle();
    const KZemProperty defaults = handle ? *handle : KZemPropertyHandle();
    KZemProperty property = defaults.GetFirstDescendent();
    if (!property.IsValid()) return;

    const KWriteRecord record(file, "PropertyTemplate");
    file.FieldWriteS(classId.GetName());
    const KWriteBlock block(file);
    const KWriteBlock properties(file, blockName);
    for (; property.IsValid(); property = defaults.GetNextDescendent(property)) writeProperty(property);
}

}  // namespace zemsdk_vq_infra::native
