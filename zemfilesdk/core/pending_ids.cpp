// Class ids whose classes have no source of their own yet. Each line goes when the class comes.

#include "zemfilesdk/core/collection.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/scene/take_node_container.h"

namespace zemsdk_vq_infra {

kZemClassId KZemCollection::ClassId;
kZemClassId KZemDocument::ClassId;
kZemClassId KZemDocumentInfo::ClassId;
kZemClassId KZemTakeNodeContainer::ClassId;

}  // namespace zemsdk_vq_infra
