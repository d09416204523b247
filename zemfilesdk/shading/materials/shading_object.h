#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

/// The base class of materials and textures, which can be animated.
class ZEMSDK_API KZemShadingObject : public KZemTakeNodeContainer {
    KZEM_DECLARE_OBJECT(KZemShadingObject);

public:
    KZemShadingObject& operator=(const KZemShadingObject& other);
};

}  // namespace zemsdk_vq_infra
