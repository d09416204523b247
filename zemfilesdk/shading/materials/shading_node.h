#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/materials/shading_object.h"

namespace zemsdk_vq_infra {

/// The base of what feeds a property of a material, such as a texture.
class ZEMSDK_API KZemShadingNode : public KZemShadingObject {
    KZEM_DECLARE_OBJECT(KZemShadingNode);
};

}  // namespace zemsdk_vq_infra
