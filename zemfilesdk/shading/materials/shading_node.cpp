#include "zemfilesdk/shading/materials/shading_node.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemShadingNode);

KZemShadingNode::KZemShadingNode(KZemSdkManager& manager, const char* name) : KZemShadingObject(manager, name)
{
}

KZemShadingNode::~KZemShadingNode() = default;

}  // namespace zemsdk_vq_infra
