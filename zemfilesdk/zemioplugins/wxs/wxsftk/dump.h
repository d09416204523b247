#pragma once

#include <cstdio>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/chunk.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"

namespace zemsdk_vq_infra {

// Chunks and structures as text, for inspection. Numbers are printed in the "C" locale, and a stream that
// refuses the text is ERR_WRITING_FILE.

/// How much `DumpChunkDatawxs` prints.
enum : ulongwxs {
    WXS_DUMP_HEADERS,
    WXS_DUMP_DATA,
    WXS_DUMP_ELEMENTS,  ///< Also the items of arrays and the names of flags; the default.
};

ZEMSDK_API void SetDumpLevelwxs(ulongwxs level);

/// "|  " for each level, 14 at most.
ZEMSDK_API const char* IndentStringwxs(int level);
ZEMSDK_API void DumpChunkHeaderwxs(FILE* stream, const chunkwxs* chunk, int level);
ZEMSDK_API void DumpKeyHeaderwxs(FILE* stream, const keyheaderwxs* key, int level);
/// The chunk and all below it.
ZEMSDK_API void DumpChunkDatawxs(FILE* stream, chunkwxs* chunk, int level);
/// The chunk, the siblings behind it, and all below them.
ZEMSDK_API void DumpChunkChecksumswxs(FILE* stream, chunkwxs* chunk, int level);

ZEMSDK_API void PrintMaterialwxs(FILE* stream, const materialwxs* material);
ZEMSDK_API void PrintTexMapwxs(FILE* stream, const texmapwxs* map);
ZEMSDK_API void PrintMeshwxs(FILE* stream, const meshwxs* mesh);
ZEMSDK_API void PrintMeshMapwxs(FILE* stream, const meshmapwxs* map);
/// In the manner of initialisers in C, whose names start with the prefix.
ZEMSDK_API void PrintMeshAsSourcewxs(FILE* stream, const meshwxs* mesh, const char* prefix);

}  // namespace zemsdk_vq_infra
