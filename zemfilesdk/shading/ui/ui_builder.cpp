#include "zemfilesdk/shading/ui/ui_builder.h"

#include <string_view>
#include <utility>

#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/ui_definition.h"
#include "zemfilesdk/shading/ui/ui_dependency.h"
#include "zemfilesdk/shading/ui/ui_node_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kMaxLevels = 256;
/// Limits the number of widgets in an interface, and the number of properties that are collected for it.
constexpr int kMaxItems = 1'000'000;

/// Whether at most one other object contains or uses this object. Returns false if the object is connected to
/// a property, such as the color of a material.
bool HasOneOwner(const KZemObject& object)
{
    const KZemProperty& root = object.GetRootProperty();
    return root.GetDstObjectCount() < 2 && root.GetDstPropertyCount() == 0;
}

/// Applies the three functors to the node and all its descendants. A single pass is faster than three,
/// because large interfaces don't fit into the processor's cache.
void Bind(KZemUINode& node, const KZemDependencyBindFunctor& rules, const KZemScriptBindFunctor& scripts,
          const KZemUIUpdateFunctor& updates)
{
    rules(node);
    scripts(node);
    updates(node);
    for (int i = 0; i < node.GetChildren().GetCount(); ++i)
        Bind(*node.GetChildren()[i], rules, scripts, updates);
}

}  // namespace

int KZemUIBuilder::KZemStringCompare::operator()(const KString& a, const KString& b) const
{
    return std::string_view(a.Buffer(), a.GetLen()).compare(std::string_view(b.Buffer(), b.GetLen()));
}

/// A step of a recursive walk over objects and their properties. The constructor enters an object or a
/// property, and the destructor leaves it again. If the walk is already inside the object or has reached a
/// limit, `MayGoOn` returns false, and the caller must skip the object or property.
class KZemUIBuilder::KStep {
public:
    /// `object` is null if the walk stays in the same object and enters one of its properties.
    KStep(KWalk& walk, const KZemObject* object) : mWalk(walk)
    {
        if (mWalk.mLevel == 0) mWalk.mCount = 0;
        if (mWalk.mLevel == kMaxLevels || mWalk.mCount == kMaxItems) return;
        if (object && !mWalk.mInside.insert(object).second) return;
        mObject = object;
        mMayGoOn = true;
        ++mWalk.mLevel;
        ++mWalk.mCount;
    }
    ~KStep()
    {
        if (!mMayGoOn) return;
        --mWalk.mLevel;
        if (mObject) mWalk.mInside.erase(mObject);
    }
    KStep(const KStep&) = delete;
    KStep& operator=(const KStep&) = delete;

    bool MayGoOn() const { return mMayGoOn; }

private:
    KWalk& mWalk;
    const KZemObject* mObject = nullptr;
    bool mMayGoOn = false;
};

KZemUIBuilder::KZemUIBuilder() = default;

KZemUIBuilder::~KZemUIBuilder()
{
    for (int i = 0; i < mInstances.GetCount(); ++i) mInstances[i]->mBuilder = nullptr;
}

KZemUIInstance* KZemUIBuilder::Build(const KZemUIObject& description, const KZemObject& object,
                                     KZemUINode& root)
{
    for (int i = 0; i < mInstances.GetCount(); ++i)
        if (mInstances[i]->GetRootUINode() == &root) return nullptr;
    KZemUIInstance* instance = KZemUIInstance::Create(&root);
    instance->mBuilder = this;
    mInstances.Add(instance);

    // Save the current state: this can be a nested call, because the host's nodes can build other interfaces.
    const KPropertyMap outerProperties = std::exchange(mProperties, KPropertyMap());
    const KWalk outerWalk = std::exchange(mWalk, KWalk());
    CreatePropertyMap(object.GetRootProperty(), "");
    RecursiveBuild(description, object, root, "");
    ClearPropertyMap();
    mProperties = outerProperties;
    mWalk = outerWalk;

    Bind(root, KZemDependencyBindFunctor(*instance), KZemScriptBindFunctor(*instance),
         KZemUIUpdateFunctor(*instance));
    const KZemUIRuleScope rules;
    KZemUIApplyRecursive<KZemUpdateFunctor>(root);
    return instance;
}

void KZemUIBuilder::Destroy(KZemUIInstance* instance)
{
    if (!mInstances.RemoveIt(instance)) return;
    instance->mBuilder = nullptr;
    if (KZemUINode* root = instance->GetRootUINode()) root->RecursiveDelete();
    instance->Destroy();
}

void KZemUIBuilder::RecursiveBuild(const KZemUIObject& description, const KZemObject& object,
                                   KZemUINode& parent, const char* prefix)
{
    const KStep step(mWalk, &description);
    if (!step.MayGoOn()) return;
    for (KZemUIWidgetDefinition* widget : KZemSources<KZemUIWidgetDefinition>(description)) {
        if (mWalk.mInside.count(widget) || mWalk.mCount == kMaxItems) continue;
        KZemUINode* node = parent.CreateNode(&parent);
        if (!node) continue;
        const KString id = KZemGet<KString>(widget->FindProperty("id"));
        node->SetName(id);
        parent.AdoptChildNode(node);
        node->SetUIDefinition(widget);
        node->SetZemObject(&object);
        BindProperty(KString(prefix) + id, object, *node);
        node->Build(&parent);
        RecursiveBuild(*widget, object, *node, prefix);
    }
}

void KZemUIBuilder::BindProperty(const char* name, const KZemObject& object, KZemUINode& node)
{
    const KZemProperty property = FindProperty(object.GetRootProperty(), name);
    if (property.IsValid()) node.SetProperty(property);
}

KZemProperty KZemUIBuilder::FindProperty(KZemProperty, const char* name) const
{
    const KPropertyMap::RecordType* record = mProperties.Find(name);
    return record ? record->GetValue() : KZemProperty();
}

void KZemUIBuilder::CreatePropertyMap(KZemProperty property, const KString& prefix)
{
    const KStep step(mWalk, property.IsRoot() ? property.GetZemObject() : nullptr);
    if (!step.MayGoOn()) return;

    // If several properties have the same name, the map keeps the one that was added first. Add the
    // properties of connected objects first, so that they are preferred to those of this object.
    for (const KZemObject* source : KZemSources(property)) {
        if (!property.IsRoot() || HasOneOwner(*source)) CreatePropertyMap(source->GetRootProperty(), prefix);
    }

    for (KZemProperty child = property.GetChild(); child.IsValid(); child = child.GetSibling()) {
        const KString name = prefix + child.GetName();
        CreatePropertyMap(child, name + KZemProperty::sHierarchicalSeparator);
        mProperties.Insert(name, child);
        if (name == "decApp_diffuse") AddDecalProperties(child);
    }
}

void KZemUIBuilder::AddDecalProperties(const KZemProperty& diffuse)
{
    const KZemObject* decal = diffuse.GetSrcObject();
    if (!decal) return;
    const KZemProperty& root = decal->GetRootProperty();
    for (KZemProperty property = root.GetFirstDescendent(); property.IsValid();
         property = root.GetNextDescendent(property)) {
        const KString name = property.GetName();
        if (name != "unifiedbitmap_Bitmap" && name != "unifiedbitmap_RGBAmount") continue;
        property.SetLabel("Decal Image File");
        mProperties.Insert(name, property);
    }
}

void KZemUIBuilder::ClearPropertyMap()
{
    mProperties.Clear();
}

}  // namespace zemsdk_vq_infra
