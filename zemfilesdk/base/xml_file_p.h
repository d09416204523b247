#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

namespace zemsdk_vq_infra {

/// Parses a file as it stands: libxml2 would unpack one that is packed, to a thousand times its size, and
/// wait for a pipe. The external subset of its DTD is read in the same way, when the options ask for it; what
/// else it includes counts as empty. The context may be null.
///
/// Null when it can't be parsed, and when its entities stand for more text than `KXmlEntitiesFit` allows.
xmlDoc* KReadXmlFile(const char* name, int options, xmlParserCtxt* context);

/// Whether what the document's own entities stand for stays below 1 MiB. The parser leaves them unexpanded,
/// and so doesn't notice a small text that grows to gigabytes as its values are read.
bool KXmlEntitiesFit(const xmlDoc& document);

}  // namespace zemsdk_vq_infra
