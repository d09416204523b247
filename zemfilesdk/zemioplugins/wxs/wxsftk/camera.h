#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// A camera.
struct camerawxs {
    char name[11];
    pointwxs position, target;
    float roll;
    float fov;  ///< In degrees. The file holds a lens of 2400 / `fov`.
    ubytewxs showcone;
    float nearrange, farrange;
};

ZEMSDK_API void InitCamerawxs(camerawxs** camera);
ZEMSDK_API void ReleaseCamerawxs(camerawxs** camera);
ZEMSDK_API ulongwxs GetCameraCountwxs(databasewxs* database);
/// An index or a name that isn't there changes nothing and is no error.
ZEMSDK_API void GetCameraByIndexwxs(databasewxs* database, ulongwxs index, camerawxs** camera);
ZEMSDK_API void GetCameraByNamewxs(databasewxs* database, const char* name, camerawxs** camera);
ZEMSDK_API void GetCameraNameListwxs(databasewxs* database, namelistwxs** names);
ZEMSDK_API void GetCameraFromChunkwxs(chunkwxs* object, camerawxs** camera);
/// Into scenes only. An object of that name is deleted, and its extended data goes to the camera.
ZEMSDK_API void PutCamerawxs(databasewxs* database, const camerawxs* camera);

}  // namespace zemsdk_vq_infra
