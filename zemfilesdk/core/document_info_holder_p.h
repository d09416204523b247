#pragma once

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Registers `holder`, the pointer through which a document or an importer refers to `info`. It is set to
/// null when `info` is destroyed, or when another pointer is registered for `info`.
ZEMSDK_API void KZemHoldDocumentInfo(KZemDocumentInfo* info, KZemDocumentInfo** holder);

}  // namespace zemsdk_vq_infra
