#pragma once

#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemDependency;
class KZemObject;
class KZemPaintEvent;
class KZemUINode;
class KZemUIObject;
class KZemUIView;
struct KZemUINodePrivate;

/// Owns the children of a node.
template <typename T>
class KZemUITree {
public:
    KZemUITree() = default;
    KZemUITree(const KZemUITree&) = delete;
    KZemUITree& operator=(const KZemUITree&) = delete;
    virtual ~KZemUITree() { RecursiveDelete(); }

    void AdoptChildNode(T* node)
    {
        if (node) mChildren.Add(node);
    }
    const KArrayTemplate<T*>& GetChildren() const { return mChildren; }

    /// Destroys all nodes below this one, each after its own children.
    void RecursiveDelete()
    {
        while (mChildren.GetCount() > 0) {
            // Taken out first: what the host does meanwhile finds none that is gone.
            const KArrayTemplate<T*> children = mChildren;
            mChildren.Clear();
            for (int i = 0; i < children.GetCount(); ++i) {
                children[i]->RecursiveDelete();
                children[i]->Destroy();
            }
        }
    }

private:
    KArrayTemplate<T*> mChildren;
};

/// Points at a node until that goes, and then at nothing. Whoever calls the host can't know which nodes are
/// left afterwards.
class ZEMSDK_API KZemUINodeHandle {
public:
    explicit KZemUINodeHandle(const KZemUINode& node);

    KZemUINode* Get() const { return *mNode; }

private:
    std::shared_ptr<KZemUINode* const> mNode;
};

/// One widget of a live interface: what describes it, the property that it edits, the host's view, and the
/// rules that depend on its value. `KZemUIBuilder` makes the tree.
///
/// A host derives its own class, whose nodes make the view in `SpecificBuild`:
///
/// ```
/// class Node : public KZemUINode {
/// public:
///     using KZemUINode::KZemUINode;
///     KZemUINode* CreateNode(KZemUINode* parent) override { return new Node(parent); }
///     void Destroy() override { delete this; }
///
/// private:
///     void SpecificBuild(KZemUINode*) override { AdoptView(new View(this)); }
/// };
/// ```
class ZEMSDK_API KZemUINode : public KZemUITree<KZemUINode>,
                              public kzemevents::KZemListener,
                              public kzemevents::KZemEmitter {
public:
    /// A root has no parent.
    explicit KZemUINode(KZemUINode* parent);
    ~KZemUINode() override;

    /// A new node of the host's class below the parent, which adopts it afterwards.
    virtual KZemUINode* CreateNode(KZemUINode* parent) = 0;
    /// Deletes this node.
    virtual void Destroy() = 0;

private:
    /// The node stands in the tree and knows its property; its children are still to come.
    virtual void SpecificBuild(KZemUINode* parent) = 0;

public:
    /// The "id" of the widget.
    const KString& GetName() const;
    void SetName(const char* name);
    KZemUINode* GetParentNode() const;

    // The node doesn't keep these alive. Once they are destroyed, it has none.
    /// A null reference when there is none, as in a root.
    const KZemUIObject& GetUIDefinition() const;
    void SetUIDefinition(KZemUIObject* definition);
    /// The object that the interface was built for.
    const KZemObject* GetZemObject() const;
    void SetZemObject(const KZemObject* object);
    /// Invalid when the widget edits none.
    KZemProperty& GetProperty();
    const KZemProperty& GetProperty() const;
    /// From now on the node follows the changes of the property.
    void SetProperty(KZemProperty property);

    KZemUIView* GetView();
    const KZemUIView* GetView() const;
    /// Deletes the view that was there.
    void AdoptView(KZemUIView* view);

    /// An attribute of the widget, such as "label"; empty when it is missing.
    KString RetreiveAttribute(const char* name) const;
    /// Empty ones don't count.
    bool HasAttribute(const char* name) const;

    // The rules that are applied when the value changes. The node destroys them.
    void RegisterDependency(KZemDependency* dependency);
    /// Applies them all. Rules may set off others, also in circles: a node doesn't start again before it is
    /// through.
    void UpdateDependencies();
    void ClearDependencies();

    /// When it is the node's property, applies the rules and updates the view. A node without a view does
    /// neither.
    void OnPropertyChanged(const KZemObjectPropertyChanged* event);
    /// Sends the script that the widget has for "OnPaint".
    void OnPaint(const KZemPaintEvent* event);

    // The forms that `BindHandler` takes.

    void OnPropertyChanged(const KZemObjectPropertyChanged& event) { OnPropertyChanged(&event); }
    void OnPaint(const KZemPaintEvent& event) { OnPaint(&event); }

private:
    friend class KZemUIBuilder;
    friend class KZemUINodeHandle;
    friend struct KZemUINodePrivate;

    void Build(KZemUINode* parent) { SpecificBuild(parent); }
    void ExecuteScript(const char* eventName);

    std::shared_ptr<KZemUINodePrivate> mPrivate;
};

/// Calls the functor for the node and all below it, parents first.
template <typename FunctorT>
void KZemUIApplyRecursive(KZemUINode& node, const FunctorT& functor = FunctorT())
{
    const KZemUINodeHandle handle(node);
    functor(node);
    for (int i = 0; handle.Get() && i < node.GetChildren().GetCount(); ++i)
        KZemUIApplyRecursive(*node.GetChildren()[i], functor);
}

// What is applied to subtrees. Nodes without a view stay as they are.

/// Enables the view of a node.
struct ZEMSDK_API KZemEnabledFunctor {
    void operator()(KZemUINode& node) const;
};

/// Disables the view of a node.
struct ZEMSDK_API KZemDisabledFunctor {
    void operator()(KZemUINode& node) const;
};

/// Shows the view of a node.
struct ZEMSDK_API KZemShowFunctor {
    void operator()(KZemUINode& node) const;
};

/// Hides the view of a node.
struct ZEMSDK_API KZemHideFunctor {
    void operator()(KZemUINode& node) const;
};

/// Applies the rules of a node: see `KZemUINode::UpdateDependencies`.
struct ZEMSDK_API KZemUpdateFunctor {
    void operator()(KZemUINode& node) const;
};

}  // namespace zemsdk_vq_infra
