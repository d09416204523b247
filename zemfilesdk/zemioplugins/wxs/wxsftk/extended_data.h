#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// Extended data: blocks of data that other programs attach to objects. Functions that expect a chunk use the
// first XDATA_SECTION in this chunk. The chunk can also be the XDATA_SECTION itself. If the requested entry
// doesn't exist, the result is null, and no error is recorded.

/// The content of an entry, with the same bytes as in the file. The caller frees `data` and then the
/// structure itself with `Freewxs`.
struct xdataentrywxs {
    ulongwxs size;
    ubytewxs* data;
};

ZEMSDK_API ulongwxs CountXDataEntrieswxs(chunkwxs* chunk);
ZEMSDK_API void GetXDataEntryChunkByIndexwxs(chunkwxs* chunk, ulongwxs index, chunkwxs** entry);
ZEMSDK_API void FindXDataEntryByAppNamewxs(chunkwxs* section, const char* appName, chunkwxs** entry);
ZEMSDK_API void GetXDataByIndexwxs(chunkwxs* chunk, ulongwxs index, xdataentrywxs** data);
ZEMSDK_API void GetXDataByAppNamewxs(chunkwxs* chunk, const char* appName, xdataentrywxs** data);
/// Lists the names of the applications that the entries belong to. The name is empty if an entry has no
/// XDATA_APPNAME.
ZEMSDK_API void GetXDataAppNameListwxs(chunkwxs* chunk, namelistwxs** names);
ZEMSDK_API void GetXDataAppChunkListwxs(chunkwxs* chunk, chunklistwxs** entries);
/// Adds `entry` to the extended data. If the application `appName` already has an entry, the new one replaces
/// it. The function doesn't store `appName` in `entry`, so `entry` has to contain this name already.
///
/// Afterwards, `entry` belongs to the database. If an error occurs, the caller still owns `entry`.
ZEMSDK_API void PutXDataEntrywxs(chunkwxs* chunk, const char* appName, chunkwxs* entry);

/// `GetObjectXDataCountwxs`, `GetObjectXDataByIndexwxs` and `GetObjectXDataByAppNamewxs` read the extended
/// data of the mesh `objectName`.
ZEMSDK_API ulongwxs GetObjectXDataCountwxs(databasewxs* database, const char* objectName);
ZEMSDK_API void GetObjectXDataByIndexwxs(databasewxs* database, const char* objectName, ulongwxs index,
                                         xdataentrywxs** data);
ZEMSDK_API void GetObjectXDataByAppNamewxs(databasewxs* database, const char* objectName, const char* appName,
                                           xdataentrywxs** data);

}  // namespace zemsdk_vq_infra
