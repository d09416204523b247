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

    /// Null for a root.
    const KZemUIObject* GetDefinition() const { return mDefinition.Get(); }
    /// The kind of the widget, such as "KZemUIWidgetColor"; empty for a root.
    const char* GetWidgetClass() const;
    bool IsOfClass(const char* widgetClass) const { return std::strcmp(GetWidgetClass(), widgetClass) == 0; }
    /// Panels that only stack others have no name to go by.
    bool IsNamed() const { return !IsOfClass("KZemUIWidgetStackPanel"); }
    KZemProperty& GetProperty();

    /// Null once the node goes. Handles keep the rest alive with it.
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

/// Stands around everything that may apply rules. A description can make them set off each other without end,
/// or so often that it comes to the same: they stop at 256 levels, and after a million in the outermost scope
/// of a thread.
class KZemUIRuleScope {
public:
    KZemUIRuleScope();
    ~KZemUIRuleScope();
    KZemUIRuleScope(const KZemUIRuleScope&) = delete;
    KZemUIRuleScope& operator=(const KZemUIRuleScope&) = delete;
};

}  // namespace zemsdk_vq_infra
