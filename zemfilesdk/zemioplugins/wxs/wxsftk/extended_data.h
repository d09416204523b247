#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

// Extended data. These are blocks of data that other programs attach to objects. Functions that expect a
// chunk search it for the first XDATA_SECTION. The chunk itself can also be this section. If the requested
// entry doesn't exist, the result is null, and no error is recorded.

/// The content of an entry, as in the file. The caller frees `data` and then the structure itself with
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
/// Lists the names of the applications that the entries belong to. The name is empty if an entry has no
/// XDATA_APPNAME.
ZEMSDK_API void GetXDataAppNameListwxs(chunkwxs* chunk, namelistwxs** names);
ZEMSDK_API void GetXDataAppChunkListwxs(chunkwxs* chunk, chunklistwxs** entries);
/// Adds an entry, or replaces the existing entry of this application. The chunk then owns `entry`. If an
/// error occurs, the caller still owns it.
ZEMSDK_API void PutXDataEntrywxs(chunkwxs* chunk, const char* appName, chunkwxs* entry);

/// The functions `GetObjectXDataCountwxs`, `GetObjectXDataByIndexwxs` and `GetObjectXDataByAppNamewxs` read
/// the extended data of the mesh with the name `objectName`.
ZEMSDK_API ulongwxs GetObjectXDataCountwxs(databasewxs* database, const char* objectName);
ZEMSDK_API void GetObjectXDataByIndexwxs(databasewxs* database, const char* objectName, ulongwxs index,
                                         xdataentrywxs** data);
ZEMSDK_API void GetObjectXDataByAppNamewxs(databasewxs* database, const char* objectName, const char* appName,
                                           xdataentrywxs** data);

}  // namespace zemsdk_vq_infra
