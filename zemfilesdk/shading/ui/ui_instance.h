#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"
#include "zemfilesdk/shading/ui/ui_events.h"
#include "zemfilesdk/shading/ui/ui_node.h"

namespace zemsdk_vq_infra {

class KZemUIBuilder;

/// A user interface that `KZemUIBuilder` has built. It finds nodes by name, and passes on the events of all
/// nodes. So hosts can bind their handlers to the instance instead of each node.
class ZEMSDK_API KZemUIInstance : public kzemevents::KZemEmitter, public kzemevents::KZemListener {
public:
    static KZemUIInstance* Create(KZemUINode* root);
    /// Deletes the instance, but not its nodes. `KZemUIBuilder::Destroy` also deletes the descendants of the
    /// root node.
    void Destroy();

    /// Returns the root node, or null if the host has destroyed it.
    KZemUINode* GetRootUINode() const { return mRoot.Get(); }
    /// Whether both instances have the same root node.
    bool operator==(const KZemUIInstance& other) const { return GetRootUINode() == other.GetRootUINode(); }

    /// Returns the first descendant of the root with this name, or null. Checks each node before its
    /// children. Ignores stack panels, which only arrange other widgets.
    KZemUINode* FindNode(const char* name) const;

    // Handlers for the events of the nodes. They pass the events on to the host.

    void OnScriptEvent(const KZemScriptEvent* event);
    void OnUpdateEvent(const KZemUIUpdateEvent* event);

    // Overloads for `BindHandler`, which expects handlers whose parameter is a reference.

    void OnScriptEvent(const KZemScriptEvent& event) { OnScriptEvent(&event); }
    void OnUpdateEvent(const KZemUIUpdateEvent& event) { OnUpdateEvent(&event); }

private:
    friend class KZemUIBuilder;

    explicit KZemUIInstance(KZemUINode& root) : mRoot(root) {}
    ~KZemUIInstance();

    KZemUINode* RecursiveFindNode(const KZemUINode& node, const char* name) const;

    const KZemUINodeHandle mRoot;
    /// The builder whose `mInstances` contains this instance, or null.
    KZemUIBuilder* mBuilder = nullptr;
};

}  // namespace zemsdk_vq_infra
