#pragma once

#include "zemfilesdk/zemioplugins/wxs/wxsftk/database.h"

namespace zemsdk_vq_infra {

/// A camera in a WXS file.
struct camerawxs {
    char name[11];
    pointwxs position, target;
    float roll;
    float fov;  ///< The field of view in degrees. Files contain the focal length 2400 / `fov` instead.
    ubytewxs showcone;
    float nearrange, farrange;
};

/// Sets a camera to the default values. Creates the structure if `*camera` is null.
ZEMSDK_API void InitCamerawxs(camerawxs** camera);
ZEMSDK_API void ReleaseCamerawxs(camerawxs** camera);
ZEMSDK_API ulongwxs GetCameraCountwxs(databasewxs* database);
/// `GetCameraByIndexwxs` and `GetCameraByNamewxs` read a camera from the database. They create the structure
/// if `*camera` is null.
///
/// If there is no camera at the index, or no object with the name, they change nothing and record no error.
/// If the object with the name isn't a camera, `GetCameraByNamewxs` records ERR_WRONG_OBJECT.
ZEMSDK_API void GetCameraByIndexwxs(databasewxs* database, ulongwxs index, camerawxs** camera);
ZEMSDK_API void GetCameraByNamewxs(databasewxs* database, const char* name, camerawxs** camera);
ZEMSDK_API void GetCameraNameListwxs(databasewxs* database, namelistwxs** names);
/// Reads a camera from its NAMED_OBJECT chunk. Creates the structure if `*camera` is null.
ZEMSDK_API void GetCameraFromChunkwxs(chunkwxs* object, camerawxs** camera);
/// Adds a camera to a database, which must be a scene. If the database has an object with the same name, the
/// camera replaces this object and gets its extended data.
ZEMSDK_API void PutCamerawxs(databasewxs* database, const camerawxs* camera);

}  // namespace zemsdk_vq_infra
