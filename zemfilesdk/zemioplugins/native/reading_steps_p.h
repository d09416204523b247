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

/// Sets the reader's error to the last error of the file.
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

/// Opens the main section of the file. Returns false and sets `error` if this fails.
///
/// `isOwn` is false if the caller of the reader has opened the file. In this case, the password isn't
/// checked, and if a section is already open, reading continues at its current position. In the reader's own
/// file, an open section is read from its start.
bool BeginReadingSections(KZem& file, bool isOwn, KError& error);

/// Reads the light, time and camera settings from the section "Version5". The scene is usable without them.
/// So if they are damaged, the function only adds a warning to `message`, and the import can still succeed.
void ReadSettingsSection(KZem& file, KZemScene& scene, RecordReadForm& form, KString& message);
/// Calls `read`, which reads light, time and camera settings. If they are damaged, adds a warning to
/// `message`. Errors of `read` don't stay in the file, so the import can still succeed.
void ReadSettings(KZem& file, KString& message, const std::function<void()>& read);

/// Updates the camera settings of the scene after the nodes and their attributes have been read. Copies the
/// producer cameras from `nodes` to the settings, and stores the camera switcher that `nodes` contains.
///
/// If the settings already have another camera switcher, its node is destroyed. `forget` is called before
/// that, for this node and for its switcher.
void AdoptViewerCameras(KZemScene& scene, const std::vector<KZemNode*>& nodes, const KReadCuts& cuts,
                        const std::function<void(const KZemObject*)>& forget);

/// Checks whether objects were skipped because the name of their type is damaged. If so, sets the error of
/// the file. `typeNames` are the types whose objects have been read. The section "Objects" must be open.
void CheckObjectTypes(KZem& file, const std::vector<KString>& typeNames);

/// Checks the file after it has been read. Returns false and sets `error` if the file is damaged. Adds a
/// warning to `message` if parts of the file may be missing.
bool CheckReadFile(KZem& file, bool isOwn, KError& error, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
