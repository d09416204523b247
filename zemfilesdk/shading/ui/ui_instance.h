#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/events.h"
#include "zemfilesdk/shading/ui/ui_events.h"
#include "zemfilesdk/shading/ui/ui_node.h"

namespace zemsdk_vq_infra {

class KZemUIBuilder;

/// An interface that `KZemUIBuilder` has built. It finds the nodes, and hosts bind their handlers to it for
/// the events of all of them.
class ZEMSDK_API KZemUIInstance : public kzemevents::KZemEmitter, public kzemevents::KZemListener {
public:
    static KZemUIInstance* Create(KZemUINode* root);
    /// Leaves the nodes to the host. `KZemUIBuilder::Destroy` deletes them too.
    void Destroy();

    /// Null once the host has destroyed it.
    KZemUINode* GetRootUINode() const { return mRoot.Get(); }
    /// Whether they have the same root.
    bool operator==(const KZemUIInstance& other) const { return GetRootUINode() == other.GetRootUINode(); }

    /// The first node of that name below the root, parents before their children. Panels that only stack
    /// others are passed over.
    KZemUINode* FindNode(const char* name) const;

    // Pass the event on to the host.

    void OnScriptEvent(const KZemScriptEvent* event);
    void OnUpdateEvent(const KZemUIUpdateEvent* event);

    // The forms that `BindHandler` takes.

    void OnScriptEvent(const KZemScriptEvent& event) { OnScriptEvent(&event); }
    void OnUpdateEvent(const KZemUIUpdateEvent& event) { OnUpdateEvent(&event); }

private:
    friend class KZemUIBuilder;

    explicit KZemUIInstance(KZemUINode& root) : mRoot(root) {}
    ~KZemUIInstance();

    KZemUINode* RecursiveFindNode(const KZemUINode& node, const char* name) const;

    const KZemUINodeHandle mRoot;
    /// The builder that has this instance in its list.
    KZemUIBuilder* mBuilder = nullptr;
};

}  // namespace zemsdk_vq_infra
