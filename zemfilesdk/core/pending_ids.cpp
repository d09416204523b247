// Class ids whose classes have no source of their own yet. Each line goes when the class comes.

#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

kZemClassId KZemTakeNodeContainer::ClassId;

}  // namespace zemsdk_vq_infra
