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
/// Returns the main camera switcher of the scene, or null if there is none. This is usually the switcher in
/// the camera settings. If that switcher is missing or lists no cameras, another switcher that lists cameras
/// is preferred.
KZemCameraSwitcher* FindCameraSwitcher(KZemScene& scene);

/// Returns the name that a switcher should store for a camera. `camera` is the node of the camera, and
/// `listed` is the name that the switcher has stored so far. If `listed` is the name of the camera attribute,
/// returns it unchanged. Otherwise returns the name of the node.
KString GetListedName(const KZemNode& camera, const KString& listed);

using KReadCuts = std::vector<std::pair<KZemWeakPointer<KZemCameraSwitcher>, KCameraCuts>>;
/// Stores the nodes of the cameras in their switchers, according to the camera indices in `readCuts`. Call
/// this function while the nodes still have their names from the file, because it ignores an index if the
/// camera with this index has another name.
void ApplyCameraCuts(const KZemSceneCameras& scene, const KReadCuts& readCuts);

/// Updates the camera lists of the switchers after reading. In a file, the camera indices of a switcher refer
/// to its own list. If the scene has only its main switcher, the function replaces this list with all cameras
/// of the scene, in the order of the nodes. It then converts the indices in the switcher and its animation.
///
/// If the scene has several switchers, for example because other scenes have been merged into it, each keeps
/// its own list and indices. Only the names in the lists are updated. If the main switcher is the only one
/// and lists no camera of the scene, nothing changes.
ZEMSDK_API void RemapCameraSwitcherIndices(KZemScene& scene);

/// Makes each switcher store the nodes of its cameras, and not only their names. Writers call this function
/// before they rename nodes for the file. The switchers can then still find their cameras.
void KeepCamerasOfSwitchers(KZemScene& scene);

/// Completes trimmed surfaces and subdivision surfaces, whose parts are separate objects in a file. Assigns
/// the boundaries of trimmed surfaces to regions. Subdivision surfaces get their meshes from the attributes
/// of their node: the second attribute is the base mesh. If there are more than two, the last one is the
/// finest mesh.
ZEMSDK_API void AssembleSurfaces(KZemDocument& document);

/// Fills the control sets of the characters from their control set plugs (`KZemControlSetPlug`). Call this
/// function after all connections have been read. Before that, a plug can already be connected to its
/// character, but not yet to its nodes.
ZEMSDK_API void FinishCharacters(const std::vector<KZemCharacter*>& characters);

/// Updates the names of the properties that constraints have for their sources, such as "Arm.Weight" for the
/// source "Arm". Call this function after the sources have got their final names.
void NameConstraintSources(KZemDocument& document);

/// Removes the names of nested documents from the names of their objects. In a file, each of these objects
/// has the name of its document as a prefix.
ZEMSDK_API void RemoveDocumentNamePrefix(KZemDocument& document);

}  // namespace native
}  // namespace zemsdk_vq_infra
