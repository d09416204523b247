#pragma once

#include <libxml/parser.h>
#include <libxml/tree.h>

namespace zemsdk_vq_infra {

/// Parses an XML file. Returns null if this fails, or if `KXmlEntitiesFit` returns false for the document.
/// `options` are the parser options of libxml2. `context` can be null.
///
/// Use this function instead of those of libxml2. They would decompress a compressed file, which can become a
/// thousand times larger. If the file is a pipe, they could wait forever for input. `KReadXmlFile` reads only
/// regular files, and doesn't decompress them.
///
/// If `options` ask for the external subset of the DTD, the file that contains it is read with the same
/// precautions. External entities count as empty, so that a document can't include other files.
xmlDoc* KReadXmlFile(const char* name, int options, xmlParserCtxt* context);

/// Whether the entity references in a document represent at most 1 MiB of text. The parser doesn't check
/// this, because it doesn't replace the references with their text. This happens only when values are read,
/// and could turn a small file into gigabytes of text.
bool KXmlEntitiesFit(const xmlDoc& document);

}  // namespace zemsdk_vq_infra
