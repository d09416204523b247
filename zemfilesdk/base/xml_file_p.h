#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

namespace zemsdk_vq_infra {

/// Parses an XML file. Returns null if this fails, or if `KXmlEntitiesFit` returns false for the document.
/// `options` are the parser options of libxml2. `context` can be null.
///
/// Use this function instead of those of libxml2, which decompress files to up to a thousand times their
/// size, and wait for input from pipes. It reads only regular files, and doesn't decompress them. The same
/// applies to the external subset of the DTD, which is read only if `options` ask for it. All other external
/// entities count as empty.
xmlDoc* KReadXmlFile(const char* name, int options, xmlParserCtxt* context);

/// Whether the entity references in a document represent less than 1 MiB of text. The parser doesn't check
/// this, because it doesn't replace the references with their text. This happens only when values are read,
/// and could turn a small file into gigabytes of text.
bool KXmlEntitiesFit(const xmlDoc& document);

}  // namespace zemsdk_vq_infra
