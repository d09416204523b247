#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

namespace zemsdk_vq_infra {

/// Parses an XML file. Returns null if this fails, or if `KXmlEntitiesFit` returns false for the document.
/// `options` are the parser options of libxml2. `context` can be null.
///
/// Use this function instead of those of libxml2. They would decompress a file to up to a thousand times its
/// size, and wait for input from a pipe. `KReadXmlFile` reads only regular files, and doesn't decompress
/// them.
///
/// If `options` ask for the external subset of the DTD, that file is read in the same way. External entities
/// count as empty, so that a document can't include other files.
xmlDoc* KReadXmlFile(const char* name, int options, xmlParserCtxt* context);

/// Whether the entity references in a document represent at most 1 MiB of text. The parser doesn't check
/// this, because it keeps the references. They are replaced with their text only when values are read, which
/// could turn a small file into gigabytes of text.
bool KXmlEntitiesFit(const xmlDoc& document);

}  // namespace zemsdk_vq_infra
