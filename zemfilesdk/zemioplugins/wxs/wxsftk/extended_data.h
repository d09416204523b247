#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// The blocks that other programs attach to an object. The operations on a chunk work on the first
// XDATA_SECTION in it, which may be the chunk itself. What isn't there is null, and no error.

/// The content of an entry as it lies in the file. The caller frees both the block and the structure with
/// `Freewxs`.
struct xdataentrywxs {
    ulongwxs size;
    ubytewxs* data;
};

ZEMSDK_API ulongwxs CountXDataEntrieswxs(chunkwxs* chunk);
ZEMSDK_API void GetXDataEntryChunkByIndexwxs(chunkwxs* chunk, ulongwxs index, chunkwxs** entry);
ZEMSDK_API void FindXDataEntryByAppNamewxs(chunkwxs* section, const char* appName, chunkwxs** entry);
ZEMSDK_API void GetXDataByIndexwxs(chunkwxs* chunk, ulongwxs index, xdataentrywxs** data);
ZEMSDK_API void GetXDataByAppNamewxs(chunkwxs* chunk, const char* appName, xdataentrywxs** data);
/// An entry without XDATA_APPNAME has the empty name.
ZEMSDK_API void GetXDataAppNameListwxs(chunkwxs* chunk, namelistwxs** names);
ZEMSDK_API void GetXDataAppChunkListwxs(chunkwxs* chunk, chunklistwxs** entries);
/// The tree takes the entry over, in place of that application's old one. After a failure it is still the
/// caller's.
ZEMSDK_API void PutXDataEntrywxs(chunkwxs* chunk, const char* appName, chunkwxs* entry);

/// The same for the mesh of that name.
ZEMSDK_API ulongwxs GetObjectXDataCountwxs(databasewxs* database, const char* objectName);
ZEMSDK_API void GetObjectXDataByIndexwxs(databasewxs* database, const char* objectName, ulongwxs index,
                                         xdataentrywxs** data);
ZEMSDK_API void GetObjectXDataByAppNamewxs(databasewxs* database, const char* objectName, const char* appName,
                                           xdataentrywxs** data);

}  // namespace zemsdk_vq_infra
