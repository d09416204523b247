#include "zemfilesdk/geometry/layer_element_kinds.h"

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/property/data_type.h"

namespace zemsdk_vq_infra {

KZemLayerElementNormal* KZemLayerElementNormal::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementNormal, owner, name, DTLayerElementNormal));
}

KZemLayerElementBinormal* KZemLayerElementBinormal::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementBinormal, owner, name, DTLayerElementBinormal));
}

KZemLayerElementTangent* KZemLayerElementTangent::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementTangent, owner, name, DTLayerElementTangent));
}

KZemLayerElementPolygonGroup* KZemLayerElementPolygonGroup::Create(KZemLayerContainer* owner,
                                                                   const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementPolygonGroup, owner, name, DTLayerElementPolygonGroup));
}

KZemLayerElementUV* KZemLayerElementUV::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(SetUp(new (std::nothrow) KZemLayerElementUV, owner, name, DTLayerElementUV));
}

KZemLayerElementVertexColor* KZemLayerElementVertexColor::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementVertexColor, owner, name, DTLayerElementVertexColor));
}

KZemLayerElementSmoothing* KZemLayerElementSmoothing::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementSmoothing, owner, name, DTLayerElementSmoothing));
}

KZemLayerElementCrease* KZemLayerElementCrease::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementCrease, owner, name, DTLayerElementCrease));
}

KZemLayerElementVisibility* KZemLayerElementVisibility::Create(KZemLayerContainer* owner, const char* name)
{
    return KCheckAllocated(
        SetUp(new (std::nothrow) KZemLayerElementVisibility, owner, name, DTLayerElementVisibility));
}

}  // namespace zemsdk_vq_infra
