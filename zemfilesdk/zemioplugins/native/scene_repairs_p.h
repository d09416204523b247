#pragma once

// What a reader puts right once objects and connections are there.

#include <utility>
#include <vector>

#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZemCameraSwitcher;
class KZemCharacter;
class KZemDocument;
class KZemScene;
struct KZemSceneCameras;

namespace native {

/// Those of the scene that have a node and know cameras.
std::vector<KZemCameraSwitcher*> ListCameraSwitchers(KZemScene& scene);
/// The one that counts for the scene: that of its settings, unless only others know cameras.
KZemCameraSwitcher* FindCameraSwitcher(KZemScene& scene);

/// The name by which a switcher lists a camera: its own one while the list has that, else that of its node.
KString GetListedName(const KZemNode& camera, const KString& listed);

using KReadCuts = std::vector<std::pair<KZemWeakPointer<KZemCameraSwitcher>, KCameraCuts>>;
/// Gives switchers their cameras, while those have the names of the file.
void ApplyCameraCuts(const KZemSceneCameras& scene, const KReadCuts& cuts);

/// A file counts the cameras of the switcher in the order of its list of names; the scene counts them in the
/// order of its nodes. A list without any of the cameras stays as it is, together with the indices. Where
/// several films were merged, each switcher goes on counting its own cameras.
ZEMSDK_API void RemapCameraSwitcherIndices(KZemScene& scene);

/// For writers, while the nodes have their own names: from then on switchers know their cameras, whatever
/// these are called in the file.
void KeepCamerasOfSwitchers(KZemScene& scene);

/// Trimmed surfaces find their regions. A subdivision takes the second attribute of its node as its base
/// mesh, and the last one after that as its finest.
ZEMSDK_API void AssembleSurfaces(KZemDocument& document);

/// A character may have met its plug before the plug had its nodes: fills the control sets anew.
ZEMSDK_API void FinishCharacters(const std::vector<KZemCharacter*>& characters);

/// What constraints know of their sources gets the names that these have now.
void NameConstraintSources(KZemDocument& document);

/// Takes the name of each nested document off the names of its objects.
ZEMSDK_API void RemoveDocumentNamePrefix(KZemDocument& document);

}  // namespace native
}  // namespace zemsdk_vq_infra
