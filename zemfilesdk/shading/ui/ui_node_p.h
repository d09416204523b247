#pragma once

#include <cstring>

#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/shading/ui/ui_node.h"
#include "zemfilesdk/shading/ui/ui_object.h"
#include "zemfilesdk/shading/ui/ui_view.h"

namespace zemsdk_vq_infra {

struct KZemUINodePrivate {
    static KZemUINodePrivate& Of(const KZemUINode& node) { return *node.mPrivate; }

    KZemUINodePrivate(KZemUINode* self, KZemUINode* parent) : mSelf(self), mParent(parent) {}

    /// Returns the description of the widget, or null if there is none, as for the root.
    const KZemUIObject* GetDefinition() const { return mDefinition.Get(); }
    /// Returns the kind of widget, such as "KZemUIWidgetColor". Returns an empty string for the root.
    const char* GetWidgetClass() const;
    bool IsOfClass(const char* widgetClass) const { return std::strcmp(GetWidgetClass(), widgetClass) == 0; }
    /// Whether the node can be found by its name. Stack panels can't, because they only arrange other
    /// widgets.
    bool IsNamed() const { return !IsOfClass("KZemUIWidgetStackPanel"); }
    KZemProperty& GetProperty();

    /// The node, or null after it has been destroyed. A `KZemUINodeHandle` can keep this struct alive longer
    /// than the node.
    KZemUINode* mSelf;
    KZemUINode* const mParent;
    KString mName;
    KZemWeakPointer<KZemUIObject> mDefinition;
    KZemWeakPointer<KZemObject> mObject;
    KZemProperty mProperty;
    KZemWeakPointer<KZemObject> mPropertyOwner;
    std::unique_ptr<KZemUIView> mView;
    KArrayTemplate<KZemDependency*> mDependencies;
    bool mIsApplying = false;
};

/// Limits how many rules are applied, because the rules of an interface can trigger each other endlessly.
///
/// Create a scope in each function that applies rules. Scopes can be nested. The outermost scope of a thread
/// resets the counter of applied rules. After a million rules, or at 256 levels of nesting, rules no longer
/// trigger other rules.
class KZemUIRuleScope {
public:
    KZemUIRuleScope();
    ~KZemUIRuleScope();
    KZemUIRuleScope(const KZemUIRuleScope&) = delete;
    KZemUIRuleScope& operator=(const KZemUIRuleScope&) = delete;
};

}  // namespace zemsdk_vq_infra
