#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

namespace zemsdk_vq_infra {

// Functions that print chunks and structures as text, for debugging. Numbers are printed with a decimal
// point, not a comma, in every locale. If writing to the stream fails, the functions record ERR_WRITING_FILE.

/// The levels of detail for `SetDumpLevelwxs`.
enum : ulongwxs {
    WXS_DUMP_HEADERS,   ///< Prints the tags and sizes of chunks.
    WXS_DUMP_DATA,      ///< Also prints the records of chunks.
    WXS_DUMP_ELEMENTS,  ///< Also prints array items and the names of node flags. This is the default.
};

/// Sets how much `DumpChunkDatawxs` prints.
ZEMSDK_API void SetDumpLevelwxs(ulongwxs level);

/// Returns the text that indents lines in a tree: "|  " for each level, but at most 14 times.
ZEMSDK_API const char* IndentStringwxs(int level);
ZEMSDK_API void DumpChunkHeaderwxs(FILE* stream, const chunkwxs* chunk, int level);
ZEMSDK_API void DumpKeyHeaderwxs(FILE* stream, const keyheaderwxs* key, int level);
/// Prints a chunk and its descendants.
ZEMSDK_API void DumpChunkDatawxs(FILE* stream, chunkwxs* chunk, int level);
/// Prints the checksums of a chunk, of the siblings after it, and of all their descendants.
ZEMSDK_API void DumpChunkChecksumswxs(FILE* stream, chunkwxs* chunk, int level);

ZEMSDK_API void PrintMaterialwxs(FILE* stream, const materialwxs* material);
ZEMSDK_API void PrintTexMapwxs(FILE* stream, const texmapwxs* map);
ZEMSDK_API void PrintMeshwxs(FILE* stream, const meshwxs* mesh);
ZEMSDK_API void PrintMeshMapwxs(FILE* stream, const meshmapwxs* map);
/// Prints a mesh in the style of C source: as initialized variables whose names start with `prefix`.
ZEMSDK_API void PrintMeshAsSourcewxs(FILE* stream, const meshwxs* mesh, const char* prefix);

}  // namespace zemsdk_vq_infra
