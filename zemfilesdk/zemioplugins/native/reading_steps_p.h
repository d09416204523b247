#pragma once

// The steps of a read that every version has, from the open file to the scene that has its objects.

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

/// Sets the reader's error to what the engine says.
void ReportReadError(const KZem& file, KError& error);

/// False, with the error set, also for null.
bool CloseReadFile(std::unique_ptr<KZem> file, KError& error);

// While the file is opened, in the main section.

/// From the record "GlobalSettings"; both stay as they are when there is none.
void PreReadGlobalSettings(KZem& file, KZemAxisSystem& axisSystem, KZemSystemUnit& unit,
                           RecordReadForm& form);
/// The number of objects of each type word.
void PreReadStatistics(KZem& file, KZemStatisticsZem& statistics);

/// Opens the main section, or goes back to its start. Only the reader's own file asks for its password. False
/// with the error set.
bool BeginReadingSections(KZem& file, bool isOwn, KError& error);

/// The section "Version5" with light, time and camera settings. The scene is whole without it, so damage
/// there goes into the message and fails no read.
void ReadSettingsSection(KZem& file, KZemScene& scene, RecordReadForm& form, KString& message);
/// The same around other operations that read such settings.
void ReadSettings(KZem& file, KString& message, const std::function<void()>& read);

/// Hands producer cameras and the switcher to the scene's settings, once the nodes have their attributes. The
/// node of a switcher that is replaced goes with it: `forget` is told before.
void AdoptViewerCameras(KZemScene& scene, const std::vector<KZemNode*>& nodes, const KReadCuts& cuts,
                        const std::function<void(const KZemObject*)>& forget);

/// In the section "Objects", once the objects of these types are read: sets the file's error when one of the
/// types or of the records has a damaged name, so that objects of the scene were passed over.
void CheckObjectTypes(KZem& file, const std::vector<KString>& typeNames);

/// False, with the error set, when the file has met damage on the way. The message tells of what may be
/// missing.
bool CheckReadFile(KZem& file, bool isOwn, KError& error, KString& message);

}  // namespace native
}  // namespace zemsdk_vq_infra
