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

/// Owns the children of a node. This is a base class of `KZemUINode`.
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

    /// Destroys all descendants of this node. Each node is destroyed after its own children.
    void RecursiveDelete()
    {
        while (mChildren.GetCount() > 0) {
            // Clear the list first. Otherwise the host's code could find destroyed nodes in it.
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

/// A weak pointer to a node: it becomes null when the node is destroyed. Use a handle if you need a node
/// after a call to the host's code, because this code can destroy nodes.
class ZEMSDK_API KZemUINodeHandle {
public:
    explicit KZemUINodeHandle(const KZemUINode& node);

    KZemUINode* Get() const { return *mNode; }

private:
    std::shared_ptr<KZemUINode* const> mNode;
};

/// A widget in a user interface. It refers to the description of the widget, to the property that the widget
/// edits, and to the host's view, which draws the widget. `KZemUIBuilder` creates the tree of nodes.
///
/// A host derives its own class from `KZemUINode`. In `SpecificBuild`, each node creates its view:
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
    /// `parent` is null for the root.
    explicit KZemUINode(KZemUINode* parent);
    ~KZemUINode() override;

    /// Creates a node of the host's class. The caller then adds it to the children of `parent`.
    virtual KZemUINode* CreateNode(KZemUINode* parent) = 0;
    /// Deletes this node.
    virtual void Destroy() = 0;

private:
    /// Creates the host's view of the node. The node already has its parent and its property, but no children
    /// yet.
    virtual void SpecificBuild(KZemUINode* parent) = 0;

public:
    /// Returns the "id" of the widget.
    const KString& GetName() const;
    void SetName(const char* name);
    KZemUINode* GetParentNode() const;

    // Description, object and property. The node doesn't own them, and no longer returns them after they have
    // been destroyed.
    /// Returns the description of the widget. If there is none, as for the root, returns a null reference:
    /// check its address before you use it.
    const KZemUIObject& GetUIDefinition() const;
    void SetUIDefinition(KZemUIObject* definition);
    /// Returns the object for which the interface was built, or null.
    const KZemObject* GetZemObject() const;
    void SetZemObject(const KZemObject* object);
    /// Returns the property that the widget edits. It is invalid if the widget doesn't edit any.
    KZemProperty& GetProperty();
    const KZemProperty& GetProperty() const;
    /// Sets the property that the widget edits. Afterwards, the node updates its view when the property
    /// changes.
    void SetProperty(KZemProperty property);

    KZemUIView* GetView();
    const KZemUIView* GetView() const;
    /// Replaces the view and deletes the previous one. The node owns its view.
    void AdoptView(KZemUIView* view);

    /// Returns the value of a widget's attribute, such as "label". Returns an empty string if the attribute
    /// is missing.
    KString RetreiveAttribute(const char* name) const;
    /// Whether the attribute exists and isn't empty.
    bool HasAttribute(const char* name) const;

    // Rules (`KZemDependency`) that are applied when the node's property changes. The node owns them.
    void RegisterDependency(KZemDependency* dependency);
    /// Applies the rules of this node. Does nothing if the node is already applying its rules, because the
    /// rules of several nodes can trigger each other in a cycle.
    void UpdateDependencies();
    void ClearDependencies();

    /// If the changed property is the one that this node edits, applies the rules and updates the view. Does
    /// nothing if the node has no view.
    void OnPropertyChanged(const KZemObjectPropertyChanged* event);
    /// Sends a `KZemScriptEvent` with the script in the widget's attribute "OnPaint", if there is one.
    void OnPaint(const KZemPaintEvent* event);

    // Overloads for `BindHandler`, which expects handlers whose parameter is a reference.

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

/// Calls the functor for the node and all its descendants. Parents come before their children.
template <typename FunctorT>
void KZemUIApplyRecursive(KZemUINode& node, const FunctorT& functor = FunctorT())
{
    const KZemUINodeHandle handle(node);
    functor(node);
    for (int i = 0; handle.Get() && i < node.GetChildren().GetCount(); ++i)
        KZemUIApplyRecursive(*node.GetChildren()[i], functor);
}

// Functors for `KZemUIApplyRecursive`.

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

/// Applies the rules of a node with `KZemUINode::UpdateDependencies`.
struct ZEMSDK_API KZemUpdateFunctor {
    void operator()(KZemUINode& node) const;
};

}  // namespace zemsdk_vq_infra
