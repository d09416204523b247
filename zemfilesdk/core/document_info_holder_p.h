#pragma once

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Registers the address of the pointer through which the owner of `info`, such as a document, refers to it.
/// This pointer is set to null when `info` is destroyed, or when another owner is registered.
ZEMSDK_API void KZemHoldDocumentInfo(KZemDocumentInfo* info, KZemDocumentInfo** holder);

}  // namespace zemsdk_vq_infra
