#pragma once

#include <memory>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// Moves a camera with the mouse. Call `ManipBegin` when the button is pressed, `ManipNotify` when the mouse
/// moves, and `ManipEnd` when the button is released.
///
/// Cameras orbit around their interest. This is the global position of the target of the camera's node, or
/// `KZemCamera::InterestPosition` if the node has no target.
///
/// The manipulator changes the translation and rotation of the camera's node, the translation of the target,
/// and the interest position and roll of the camera. It uses the values of the properties and ignores
/// animation curves.
///
/// For drags and framing, the camera must be in a scene and have a node. Otherwise, or after the camera has
/// been destroyed, these functions do nothing or return false.
class ZEMSDK_API KZemCameraManipulator : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCameraManipulator);

public:
    enum eAction : int {
        eNoAction = 0,
        /// Rotates the camera around the interest, by half a degree for each pixel. Not available for
        /// orthogonal cameras.
        eOrbit = 1,
        /// Moves the camera toward the interest if x increases or y decreases. The distance to the interest
        /// can't become less than that of the near plane.
        eDolly = 2,
        /// Moves the camera and the interest together, parallel to the screen.
        ePan = 3,
    };

    enum eAlignment : int {
        eNoAlignment = 0,
        eTurnCameraToInterest = 1,
        /// Moves the interest to the center of the view, without changing its distance from the camera.
        eMoveInterestInFront = 2,
    };

    /// Copies the names, the properties, the camera and the current drag.
    KZemCameraManipulator& operator=(const KZemCameraManipulator& other);
    /// A reference clone has no camera until you call `Initialize`.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Sets the camera, and optionally aligns the camera or its interest. The manipulator changes the camera
    /// although the parameter is `const`. Ends the current drag if it moves a different camera.
    void Initialize(const KZemCamera& camera, eAlignment alignment = eNoAlignment);

    // Drags. Positions are in pixels.

    /// Starts a drag, and ends the current one. Returns false if the camera can't be moved in this way. Does
    /// nothing and returns true if the action is `eNoAction` or unknown.
    bool ManipBegin(eAction action, int x, int y);
    /// Moves the camera according to the distance between the mouse and the start of the drag. Does nothing
    /// if the mouse is exactly at the start.
    bool ManipNotify(int x, int y);
    void ManipEnd();
    eAction GetCurrentAction() const;

    // Framing. These functions rotate the camera toward the center of all meshes or of the selected ones: the
    // average center of their bounding boxes. The position of the camera doesn't change. If the camera's node
    // has a target that is part of the visible scene, such as a mesh, a bone or a node with children, they do
    // nothing, since they would have to move this target. `eMoveInterestInFront` doesn't move such targets
    // either.

    void FrameAll();
    void FrameSelected();

private:
    struct KState;
    std::unique_ptr<KState> mState;
};

}  // namespace zemsdk_vq_infra
