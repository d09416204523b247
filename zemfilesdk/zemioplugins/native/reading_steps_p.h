#pragma once

// Steps of reading a file that are the same in all versions of the native format.

#include <functional>
#include <memory>
#include <vector>

#include "zemfilesdk/zemioplugins/native/record_form.h"
#include "zemfilesdk/zemioplugins/native/scene_repairs_p.h"

namespace zemsdk_vq_infra {

class KString;
class KZem;
class KZemAxisSystem;
class KZemScene;
class KZemStatisticsZem;
class KZemSystemUnit;

namespace native {

constexpr int kNoSection = -1;

/// Sets `error`, the error of the reader, to the last error of the file.
void ReportReadError(const KZem& file, KError& error);

/// Closes the file. Returns false and sets `error` if this fails or `file` is null.
bool CloseReadFile(std::unique_ptr<KZem> file, KError& error);

// `PreReadGlobalSettings` and `PreReadStatistics` read data that hosts can query before the import. The main
// section must be open.

/// Reads the axis system and the unit from the record "GlobalSettings". If there is no such record, doesn't
/// change them.
void PreReadGlobalSettings(KZem& file, KZemAxisSystem& axisSystem, KZemSystemUnit& unit,
                           RecordReadForm& form);
/// Adds the number of objects of each type to `statistics`.
void PreReadStatistics(KZem& file, KZemStatisticsZem& statistics);

/// Opens the main section of the file, unless a section is already open. Returns false and sets `error` if
/// this fails.
///
/// `isOwn` is true if the reader itself has opened the file. The function then checks the password, and
/// returns to the start of an open section. If a caller has opened the file, the password isn't checked, and
/// reading continues at the current position.
bool BeginReadingSections(KZem& file, bool isOwn, KError& error);

/// Reads the light, time and camera settings from the section "Version5". If they are damaged, only adds a
/// warning to `message`, because the scene is usable without them.
void ReadSettingsSection(KZem& file, KZemScene& scene, RecordReadForm& form, KString& message);
/// Calls `read`, which reads light, time and camera settings. If they are damaged, adds a warning to
/// `message`. Afterwards removes the errors of `read` from the file, so that the import can still succeed.
void ReadSettingsLeniently(KZem& file, KString& message, const std::function<void()>& read);

/// Updates the camera settings of the scene from `nodes`, whose attributes must already have been read.
/// Copies the producer cameras, and sets the main camera switcher of the scene. Ignores switchers for which
/// `KCameraCuts::mIsOfScene` is false in `cuts`, because the file marks them as additional switchers.
///
/// If the settings already contain another switcher, its node is destroyed. Before that, `forget` is called
/// for this node and for the switcher.
void AdoptViewerCameras(KZemScene& scene, const std::vector<KZemNode*>& nodes, const KReadCuts& cuts,
                        const std::function<void(const KZemObject*)>& forget);

/// Sets the error of the file if objects were skipped because the name of their type is damaged. `typeNames`
/// are the types that the section "Definitions" lists. Only objects of these types have been read. The
/// section "Objects" must be open.
void CheckObjectTypes(KZem& file, const std::vector<KString>& typeNames);

/// Checks the file after it has been read. Returns false and sets `error` if the file is damaged or contains
/// no scene. Adds a warning to `message` if parts of the file may be missing.
///
/// If there was no disk space to extract media, sets `error` but returns true. `isOwn` is true if the reader
/// itself has opened the file.
bool CheckReadFile(KZem& file, bool isOwn, KError& error, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
