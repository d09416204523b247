#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/materials/shading_object.h"

namespace zemsdk_vq_infra {

/// The base class of textures and other objects that provide the value of a material's property.
class ZEMSDK_API KZemShadingNode : public KZemShadingObject {
    KZEM_DECLARE_OBJECT(KZemShadingNode);
};

}  // namespace zemsdk_vq_infra
