/*
 * Connects a node's script and update events to the matching handlers of the interface instance,
 * which emits them again.
 */
#include "zemfilesdk/shading/ui/ui_events.h"

#include "zemfilesdk/shading/ui/ui_instance.h"

namespace zemsdk_vq_infra {

void KZemScriptBindFunctor::operator()(KZemUINode& node) const
{
    mInstance.BindHandler(node, &KZemUIInstance::OnScriptEvent);
}

void KZemUIUpdateFunctor::operator()(KZemUINode& node) const
{
    mInstance.BindHandler(node, &KZemUIInstance::OnUpdateEvent);
}

}  // namespace zemsdk_vq_infra
