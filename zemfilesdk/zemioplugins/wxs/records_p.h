#pragma once

#include <memory>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/camera.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/keyframer.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/light.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/material.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/mesh.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/motion.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/scene_settings.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/toolkit_state_p.h"

namespace zemsdk_vq_infra {

/// Smart pointers for the records and files of the WXS toolkit. They release these even while an error of the
/// toolkit is pending.
namespace wxs {

template <class Record, void (*Release)(Record**)>
struct KRelease {
    void operator()(Record* record) const { Release(&record); }
};

template <class Record, void (*Release)(Record**)>
using KOwned = std::unique_ptr<Record, KRelease<Record, Release>>;

struct KCloseFile {
    void operator()(filewxs* file) const { CloseFilewxs(file); }
};

using KFileRecord = std::unique_ptr<filewxs, KCloseFile>;
using KDatabaseRecord = KOwned<databasewxs, ReleaseDatabasewxs>;
using KMeshSettingsRecord = KOwned<meshsetwxs, ReleaseMeshSettingswxs>;
using KKfSettingsRecord = KOwned<kfsetswxs, ReleaseKfSettingswxs>;
using KBackgroundRecord = KOwned<backgroundwxs, ReleaseBackgroundwxs>;

using KMeshRecord = KOwned<meshwxs, ReleaseMeshwxs>;
using KLightRecord = KOwned<lightwxs, ReleaseLightwxs>;
using KCameraRecord = KOwned<camerawxs, ReleaseCamerawxs>;
using KMaterialRecord = KOwned<materialwxs, ReleaseMaterialwxs>;

using KMeshMotionRecord = KOwned<kfmeshwxs, ReleaseObjectMotionwxs>;
using KOmnilightMotionRecord = KOwned<kfomniwxs, ReleaseOmnilightMotionwxs>;
using KSpotlightMotionRecord = KOwned<kfspotwxs, ReleaseSpotlightMotionwxs>;
using KCameraMotionRecord = KOwned<kfcamerawxs, ReleaseCameraMotionwxs>;

}  // namespace wxs

}  // namespace zemsdk_vq_infra
