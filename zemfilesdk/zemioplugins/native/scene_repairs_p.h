#pragma once

// Completes a scene after its objects and connections have been read. Writers use some of the functions for
// camera switchers too.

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

/// Returns the camera switchers of the scene that have a node and list at least one camera.
std::vector<KZemCameraSwitcher*> ListCameraSwitchers(KZemScene& scene);
/// Returns the main camera switcher of the scene, or null. This is the switcher in the camera settings. If it
/// lists no cameras, the function returns another switcher of the scene that does, if there is one.
KZemCameraSwitcher* FindCameraSwitcher(KZemScene& scene);

/// Returns the name that a switcher should store for a camera. `camera` is the node of the camera, and
/// `listed` is the name that the switcher has stored so far. The result is `listed` if the camera itself has
/// this name, otherwise the name of the node.
KString GetListedName(const KZemNode& camera, const KString& listed);

using KReadCuts = std::vector<std::pair<KZemWeakPointer<KZemCameraSwitcher>, KCameraCuts>>;
/// Assigns the nodes of their cameras to the switchers after a read. Call this function while the nodes still
/// have their names from the file, because it compares the names.
void ApplyCameraCuts(const KZemSceneCameras& scene, const KReadCuts& cuts);

/// Updates the names of the cameras that the switchers list. Call this function after a read. If the scene
/// has only its main switcher, the function also converts the camera indices of this switcher and of its
/// animation. In a file, an index refers to the switcher's own list. In the scene, it refers to the list of
/// all cameras, in the order of the nodes.
///
/// If the switcher lists no camera of the scene, nothing changes. If the scene has several switchers, for
/// example because other scenes have been merged into it, each keeps its own list and indices.
ZEMSDK_API void RemapCameraSwitcherIndices(KZemScene& scene);

/// Makes the switchers store the nodes of their cameras, and not only the names. Writers call this function
/// before they rename nodes for the file, so that the switchers can still find their cameras.
void KeepCamerasOfSwitchers(KZemScene& scene);

/// Completes trimmed surfaces and subdivision surfaces, whose parts are separate objects in a file. Trimmed
/// surfaces are divided into regions by their boundaries. Subdivision surfaces get their meshes from the
/// attributes of their node: the second attribute is the base mesh, and if there are more, the last one is
/// the finest mesh.
ZEMSDK_API void AssembleSurfaces(KZemDocument& document);

/// Fills the control sets of the characters from their control set plugs. Call this function after all
/// connections have been read, because a plug can be connected to its character before it has its nodes.
ZEMSDK_API void FinishCharacters(const std::vector<KZemCharacter*>& characters);

/// Renames the properties of constraints that belong to a source, such as "Arm.Weight" for the source "Arm".
/// Call this function after the sources have got their final names.
void NameConstraintSources(KZemDocument& document);

/// Removes the prefix from the names of objects in nested documents. In a file, the prefix of an object is
/// the name of its document.
ZEMSDK_API void RemoveDocumentNamePrefix(KZemDocument& document);

}  // namespace native
}  // namespace zemsdk_vq_infra
