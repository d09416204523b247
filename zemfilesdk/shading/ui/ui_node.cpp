#include "zemfilesdk/shading/ui/ui_node.h"

#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/ui_dependency.h"
#include "zemfilesdk/shading/ui/ui_events.h"
#include "zemfilesdk/shading/ui/ui_node_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kMaxRuleLevels = 256;
constexpr int kMaxRules = 1'000'000;

/// Counters of the current thread: the open `KZemUIRuleScope`s, the nesting level of rules, and the applied
/// rules.
struct RuleRun {
    int scopes = 0;
    int levels = 0;
    int applied = 0;
};
thread_local RuleRun tRun;

/// Marks a node as applying its rules until the end of the scope. The rules can destroy the node meanwhile.
class Applying {
public:
    explicit Applying(KZemUINode& node) : mNode(node)
    {
        KZemUINodePrivate::Of(node).mIsApplying = true;
        ++tRun.levels;
    }
    ~Applying()
    {
        --tRun.levels;
        if (IsAlive()) KZemUINodePrivate::Of(*mNode.Get()).mIsApplying = false;
    }
    Applying(const Applying&) = delete;
    Applying& operator=(const Applying&) = delete;

    bool IsAlive() const { return mNode.Get() != nullptr; }

    /// Whether the node still exists and may apply its next rule. `kMaxRules` limits only rules that were
    /// triggered by other rules, which means that `levels` is greater than 1.
    bool MayApplyNext() const { return IsAlive() && (++tRun.applied <= kMaxRules || tRun.levels == 1); }

private:
    KZemUIRuleScope mScope;
    const KZemUINodeHandle mNode;
};

}  // namespace

KZemUIRuleScope::KZemUIRuleScope()
{
    if (tRun.scopes++ == 0) tRun.applied = 0;
}

KZemUIRuleScope::~KZemUIRuleScope()
{
    --tRun.scopes;
}

const char* KZemUINodePrivate::GetWidgetClass() const
{
    const KZemUIObject* definition = GetDefinition();
    return definition ? definition->GetRuntimeClassId().GetName() : "";
}

KZemProperty& KZemUINodePrivate::GetProperty()
{
    if (!mPropertyOwner.Get()) mProperty = KZemProperty();
    return mProperty;
}

KZemUINodeHandle::KZemUINodeHandle(const KZemUINode& node) : mNode(node.mPrivate, &node.mPrivate->mSelf) {}

KZemUINode::KZemUINode(KZemUINode* parent) : mPrivate(std::make_shared<KZemUINodePrivate>(this, parent)) {}

KZemUINode::~KZemUINode()
{
    // Destroy the children first, while they can still use this node.
    RecursiveDelete();
    mPrivate->mSelf = nullptr;
    ClearDependencies();
    mPrivate->mView.reset();
}

const KString& KZemUINode::GetName() const
{
    return mPrivate->mName;
}

void KZemUINode::SetName(const char* name)
{
    mPrivate->mName = name;
}

KZemUINode* KZemUINode::GetParentNode() const
{
    return mPrivate->mParent;
}

const KZemUIObject& KZemUINode::GetUIDefinition() const
{
    return *mPrivate->GetDefinition();
}

void KZemUINode::SetUIDefinition(KZemUIObject* definition)
{
    mPrivate->mDefinition = definition;
}

const KZemObject* KZemUINode::GetZemObject() const
{
    return mPrivate->mObject.Get();
}

void KZemUINode::SetZemObject(const KZemObject* object)
{
    mPrivate->mObject = const_cast<KZemObject*>(object);
}

KZemProperty& KZemUINode::GetProperty()
{
    return mPrivate->GetProperty();
}

const KZemProperty& KZemUINode::GetProperty() const
{
    return mPrivate->GetProperty();
}

void KZemUINode::SetProperty(KZemProperty property)
{
    KZemObject* owner = property.GetZemObject();
    mPrivate->mProperty = property;
    mPrivate->mPropertyOwner = owner;
    if (owner) BindHandler(*owner, &KZemUINode::OnPropertyChanged);
}

KZemUIView* KZemUINode::GetView()
{
    return mPrivate->mView.get();
}

const KZemUIView* KZemUINode::GetView() const
{
    return mPrivate->mView.get();
}

void KZemUINode::AdoptView(KZemUIView* view)
{
    if (view != mPrivate->mView.get()) mPrivate->mView.reset(view);
}

KString KZemUINode::RetreiveAttribute(const char* name) const
{
    const KZemUIObject* definition = mPrivate->GetDefinition();
    return definition ? KZemGet<KString>(definition->FindProperty(name)) : KString();
}

bool KZemUINode::HasAttribute(const char* name) const
{
    return !RetreiveAttribute(name).IsEmpty();
}

void KZemUINode::RegisterDependency(KZemDependency* dependency)
{
    if (dependency) mPrivate->mDependencies.Add(dependency);
}

void KZemUINode::UpdateDependencies()
{
    if (mPrivate->mDependencies.GetCount() == 0 || mPrivate->mIsApplying || tRun.levels >= kMaxRuleLevels)
        return;
    const Applying applying(*this);
    for (int i = 0; applying.IsAlive() && i < mPrivate->mDependencies.GetCount(); ++i) {
        if (!applying.MayApplyNext()) return;
        mPrivate->mDependencies[i]->Apply();
    }
}

void KZemUINode::ClearDependencies()
{
    KArrayTemplate<KZemDependency*>& dependencies = mPrivate->mDependencies;
    for (int i = 0; i < dependencies.GetCount(); ++i) dependencies[i]->Destroy();
    dependencies.Clear();
}

void KZemUINode::OnPropertyChanged(const KZemObjectPropertyChanged* event)
{
    if (!GetView() || event->mProperty != GetProperty()) return;
    const KZemUINodeHandle handle(*this);
    UpdateDependencies();
    if (handle.Get() && GetView()) GetView()->UpdateProperty();
}

void KZemUINode::OnPaint(const KZemPaintEvent*)
{
    ExecuteScript("OnPaint");
}

void KZemUINode::ExecuteScript(const char* eventName)
{
    const KString script = RetreiveAttribute(eventName);
    // This has to be the last statement, because a handler can destroy the node.
    if (!script.IsEmpty()) EmitEvent(KZemScriptEvent(script, this));
}

void KZemEnabledFunctor::operator()(KZemUINode& node) const
{
    if (KZemUIView* view = node.GetView()) view->SetEnabled(true);
}

void KZemDisabledFunctor::operator()(KZemUINode& node) const
{
    if (KZemUIView* view = node.GetView()) view->SetEnabled(false);
}

void KZemShowFunctor::operator()(KZemUINode& node) const
{
    if (KZemUIView* view = node.GetView()) view->SetVisible(true);
}

void KZemHideFunctor::operator()(KZemUINode& node) const
{
    if (KZemUIView* view = node.GetView()) view->SetVisible(false);
}

void KZemUpdateFunctor::operator()(KZemUINode& node) const
{
    node.UpdateDependencies();
}

}  // namespace zemsdk_vq_infra
