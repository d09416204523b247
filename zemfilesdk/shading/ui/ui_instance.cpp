/*
 * Searches a built tree of nodes by name, and emits the events of its nodes again for the host.
 * The instance holds only a handle to the root, which can become empty, so a search has to check
 * it first.
 */
#include "zemfilesdk/shading/ui/ui_instance.h"

#include "zemfilesdk/shading/ui/ui_builder.h"
#include "zemfilesdk/shading/ui/ui_node_p.h"

namespace zemsdk_vq_infra {

KZemUIInstance* KZemUIInstance::Create(KZemUINode* root)
{
    return root ? new KZemUIInstance(*root) : nullptr;
}

void KZemUIInstance::Destroy()
{
    delete this;
}

KZemUIInstance::~KZemUIInstance()
{
    // The builder keeps a list of its instances, which would otherwise still contain a pointer to
    // this one after its deletion.
    if (mBuilder) mBuilder->mInstances.RemoveIt(this);
}

KZemUINode* KZemUIInstance::FindNode(const char* name) const
{
    const KZemUINode* root = GetRootUINode();
    return root ? RecursiveFindNode(*root, name) : nullptr;
}

KZemUINode* KZemUIInstance::RecursiveFindNode(const KZemUINode& node, const char* name) const
{
    for (int i = 0; i < node.GetChildren().GetCount(); ++i) {
        KZemUINode* child = node.GetChildren()[i];
        if (child->GetName() == name && KZemUINodePrivate::Of(*child).IsNamed()) return child;
        if (KZemUINode* found = RecursiveFindNode(*child, name)) return found;
    }
    return nullptr;
}

// Event handlers. `EmitEvent` has to be their last statement, because it calls the host, which can destroy
// the instance.

void KZemUIInstance::OnScriptEvent(const KZemScriptEvent* event)
{
    EmitEvent(*event);
}

void KZemUIInstance::OnUpdateEvent(const KZemUIUpdateEvent* event)
{
    EmitEvent(*event);
}

}  // namespace zemsdk_vq_infra
