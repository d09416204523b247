/*
 * Turns the rules of an interface description into objects that show, hide, enable or disable
 * nodes. The bind functor first maps names to nodes. For a rule element, or a widget inside a
 * choice, it then creates a condition and registers a dependency with the node whose property the
 * condition reads. Applying a dependency tests the condition, switches the target with its
 * descendants, and goes on to the rules registered with that target, so one change can pass along
 * a chain of rules. A dependency owns its condition.
 */
#include "zemfilesdk/shading/ui/ui_dependency.h"

#include <algorithm>
#include <new>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/shading/ui/ui_instance.h"
#include "zemfilesdk/shading/ui/ui_node_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kChooseList = "KZemUIWidgetChooseList";

constexpr const char* kNumberWidgets[] = {"KZemUIWidgetPercent", "KZemUIWidgetFloat", "KZemUIWidgetFloatMenu",
                                          "KZemUIWidgetMappableFloat"};

/// Applies `OnFunctorT` or `OffFunctorT` to a node and its descendants. Then applies the rules that are
/// registered with the node.
///
/// `node` is passed by value, because the host can destroy the calling rule and its handle meanwhile.
template <typename OnFunctorT, typename OffFunctorT>
void Switch(KZemUINodeHandle node, bool on)
{
    // The handle is empty if the node has been destroyed. The rule then has no effect.
    if (!node.Get()) return;
    if (on)
        KZemUIApplyRecursive<OnFunctorT>(*node.Get());
    else
        KZemUIApplyRecursive<OffFunctorT>(*node.Get());
    // The functors can lead to the destruction of the node, so the handle has to be checked again
    // before the chained rules run.
    if (node.Get()) node.Get()->UpdateDependencies();
}

/// Whether a list such as "Mid|High" contains the item.
bool Lists(std::string_view items, std::string_view item)
{
    // For "Mid|High", the first pass compares "Mid" and removes four characters. The second finds
    // no separator, so `end` becomes the length 4 and "High" is compared. Only whole items match,
    // and an empty list contains nothing.
    while (!items.empty()) {
        const size_t end = std::min(items.find('|'), items.size());
        if (items.substr(0, end) == item) return true;
        // After the last item, `end + 1` is greater than the size, and `remove_prefix` must not
        // remove more characters than there are.
        items.remove_prefix(std::min(end + 1, items.size()));
    }
    return false;
}

}  // namespace

KZemCondition::~KZemCondition() = default;

void* KZemCondition::AllocateFromZem(size_t size)
{
    return ZemSdkMalloc(size);
}

void KZemCondition::DeallocateFromZem(void* memory)
{
    ZemSdkFree(memory);
}

template <typename T>
KZemCondition* KZemPropertyValueCondition<T>::Create(const KZemProperty& property, T value, bool isNot)
{
    void* memory = AllocateFromZem(sizeof(KZemPropertyValueCondition));
    // The memory comes from the handlers of the host, so the object is constructed in place and
    // has to be released with `Destroy`, not with `delete`.
    return memory ? new (memory) KZemPropertyValueCondition(property, value, isNot) : nullptr;
}

template <typename T>
KZemPropertyValueCondition<T>::KZemPropertyValueCondition(const KZemProperty& property, T value, bool isNot)
    : mProperty(property), mOwner(property.GetZemObject()), mNot(isNot)
{
    mValues.Add(value);
}

template <typename T>
void KZemPropertyValueCondition<T>::AddAlternativeValue(T value)
{
    mValues.Add(value);
}

template <typename T>
bool KZemPropertyValueCondition<T>::Test() const
{
    T value{};
    // The owner is checked first, so that the property of a destroyed object isn't read. A
    // property that can't be read as `T` also gives false, whatever `mNot` is.
    if (!mOwner.Get() || !mProperty.Get(&value, KZemTypeOf<T>::value)) return false;
    // With the values 1 and 2, a property of 2 is found at index 1, which gives true, or false if
    // `mNot` is set.
    return (mValues.Find(value) >= 0) != mNot;
}

template <typename T>
void KZemPropertyValueCondition<T>::Destroy()
{
    this->~KZemPropertyValueCondition();
    DeallocateFromZem(this);
}

// The member templates are defined in this file, so other files can only link to the types
// instantiated here. A further type needs its own line.
template class KZemPropertyValueCondition<int>;
template class KZemPropertyValueCondition<float>;
template class KZemPropertyValueCondition<bool>;

KZemDependency::~KZemDependency()
{
    // There is no null check, because the `Create` functions of the derived classes refuse a null
    // condition.
    mCondition->Destroy();
}

KZemDependency* KZemActivationDependency::Create(KZemUINode& node, KZemCondition* condition, bool when)
{
    return condition ? new KZemActivationDependency(node, condition, when) : nullptr;
}

KZemActivationDependency::KZemActivationDependency(KZemUINode& node, KZemCondition* condition, bool when)
    : KZemDependency(node, condition), mWhen(when)
{
}

void KZemActivationDependency::Apply()
{
    // If `mWhen` is false, a false condition enables the node. Don't use members after this call,
    // because the rule may no longer exist.
    Switch<KZemEnabledFunctor, KZemDisabledFunctor>(mNode, mCondition->Test() == mWhen);
}

void KZemActivationDependency::Destroy()
{
    delete this;
}

KZemDependency* KZemVisibilityDependency::Create(KZemUINode& node, KZemCondition* condition, bool when)
{
    return condition ? new KZemVisibilityDependency(node, condition, when) : nullptr;
}

KZemVisibilityDependency::KZemVisibilityDependency(KZemUINode& node, KZemCondition* condition, bool when)
    : KZemDependency(node, condition), mWhen(when)
{
}

void KZemVisibilityDependency::Apply()
{
    Switch<KZemShowFunctor, KZemHideFunctor>(mNode, mCondition->Test() == mWhen);
}

void KZemVisibilityDependency::Destroy()
{
    delete this;
}

KZemDependencyBindFunctor::KZemDependencyBindFunctor(const KZemUIInstance& instance)
{
    if (const KZemUINode* root = instance.GetRootUINode()) AddNames(*root);
}

void KZemDependencyBindFunctor::AddNames(const KZemUINode& node)
{
    for (int i = 0; i < node.GetChildren().GetCount(); ++i) {
        KZemUINode* child = node.GetChildren()[i];
        const KString& name = child->GetName();
        // `emplace` keeps the first node of a duplicate name, and a node is entered before its
        // descendants, which gives the search order of `FindNode`. The keys are views, so the
        // names must remain unchanged while the map is in use.
        if (KZemUINodePrivate::Of(*child).IsNamed())
            mNodes.emplace(std::string_view(name.Buffer(), name.GetLen()), child);
        AddNames(*child);
    }
}

void KZemDependencyBindFunctor::operator()(KZemUINode& node) const
{
    KZemUINode* parent = node.GetParentNode();
    if (!parent) return;

    // The rule is itself a node, and a child of the widget that it switches. The attribute "on"
    // names the other widget, whose value is tested and which therefore gets the dependency.
    if (KZemUINodePrivate::Of(node).IsOfClass("KZemUIWidgetDependency")) {
        const auto target = mNodes.find(node.RetreiveAttribute("on").Buffer());
        if (target == mNodes.end()) return;
        const KString otherwise = node.RetreiveAttribute("else");
        const bool hides = otherwise == "hidden";
        // A rule with any other value of "else", or with none, is ignored.
        if (!hides && otherwise != "disable") return;
        KZemCondition* condition = CreateDependencyCondition(*target->second, node);
        target->second->RegisterDependency(hides
                                               ? KZemVisibilityDependency::Create(*parent, condition, true)
                                               : KZemActivationDependency::Create(*parent, condition, true));
        return;
    }

    // In the second kind of rule, the node is a direct child of a choice detail, and the list is
    // one level further up. Deeper descendants need no rule of their own, because switching is
    // recursive.
    KZemUINode* list = parent->GetParentNode();
    if (!list || !KZemUINodePrivate::Of(*parent).IsOfClass("KZemUIWidgetChoiceDetail")) return;
    KZemCondition* condition = CreateDependencyCondition(*list, node, parent->RetreiveAttribute("id"));
    list->RegisterDependency(list->HasAttribute("fullyvisible")
                                 ? KZemActivationDependency::Create(node, condition, true)
                                 : KZemVisibilityDependency::Create(node, condition, true));
}

KZemCondition* KZemDependencyBindFunctor::CreateDependencyCondition(const KZemUINode& target,
                                                                    const KZemUINode& rule) const
{
    const KZemUINodePrivate& widget = KZemUINodePrivate::Of(target);
    const KZemProperty& property = target.GetProperty();
    const KString required = rule.RetreiveAttribute("requires");
    const bool isNot = rule.RetreiveAttribute("not") == "true";

    // Any text except "true", even a missing attribute, requires the value false.
    if (widget.IsOfClass("KZemUIWidgetBoolean"))
        return KZemPropertyValueCondition<bool>::Create(property, required == "true", isNot);

    for (const char* numberWidget : kNumberWidgets)
        if (widget.IsOfClass(numberWidget))
            return KZemPropertyValueCondition<float>::Create(property, float(ParseDouble(required)), isNot);

    if (!widget.IsOfClass(kChooseList)) return nullptr;
    // The value of a list is the position of the selected choice. For the choices "Low", "Mid" and
    // "High", "Mid|High" gives the values 1 and 2, or 2 and 3 if the rule has "onebased".
    const int first = rule.HasAttribute("onebased") ? 1 : 0;
    KZemCondition* condition = nullptr;
    for (int i = 0; i < target.GetChildren().GetCount(); ++i) {
        if (!Lists(required.Buffer(), target.GetChildren()[i]->GetName().Buffer())) continue;
        // The cast is valid because a non-null `condition` can only come from the `int` version of
        // `Create` below.
        if (condition)
            static_cast<KZemPropertyValueCondition<int>*>(condition)->AddAlternativeValue(first + i);
        else
            condition = KZemPropertyValueCondition<int>::Create(property, first + i, isNot);
    }
    // This is null if no choice matches, and then no dependency is created.
    return condition;
}

KZemCondition* KZemDependencyBindFunctor::CreateDependencyCondition(const KZemUINode& target,
                                                                    const KZemUINode&,
                                                                    const char* choice) const
{
    if (!KZemUINodePrivate::Of(target).IsOfClass(kChooseList)) return nullptr;
    // Positions count from zero, and the first child with the name of the choice is used.
    for (int i = 0; i < target.GetChildren().GetCount(); ++i)
        if (target.GetChildren()[i]->GetName() == choice)
            return KZemPropertyValueCondition<int>::Create(target.GetProperty(), i, false);
    return nullptr;
}

}  // namespace zemsdk_vq_infra
