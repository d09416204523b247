#pragma once

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Notes through which pointer a document or an importer holds its information. The pointer becomes null when
/// the information is destroyed, by whomever, or when another pointer takes it over.
ZEMSDK_API void KZemHoldDocumentInfo(KZemDocumentInfo* info, KZemDocumentInfo** holder);

}  // namespace zemsdk_vq_infra
