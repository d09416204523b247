#pragma once

#include <memory>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// Moves a camera with the mouse. Call `ManipBegin` when the button is pressed, `ManipNotify` when the mouse
/// moves, and `ManipEnd` when the button is released.
///
/// Cameras orbit around a point that is called the interest. If the camera's node has a target, the interest
/// is the global position of the target. Otherwise, it is `KZemCamera::InterestPosition`.
///
/// The manipulator changes the translation and rotation of the camera's node, the translation of the target,
/// and the interest position and roll of the camera. It uses the values of these properties, and ignores
/// their animation.
///
/// Drags and framing require a camera that is in a scene and has a node. Without such a camera, or after the
/// camera has been destroyed, the functions do nothing or return false.
class ZEMSDK_API KZemCameraManipulator : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCameraManipulator);

public:
    enum eAction : int {
        eNoAction = 0,
        /// Rotates the camera around the interest, by half a degree for each pixel. Not available for
        /// orthogonal cameras.
        eOrbit = 1,
        /// Moves the camera toward the interest if x increases or y decreases. The distance from the interest
        /// can't become less than `KZemCamera::NearPlane`.
        eDolly = 2,
        /// Moves the camera and the interest together, parallel to the screen.
        ePan = 3,
    };

    enum eAlignment : int {
        eNoAlignment = 0,
        eTurnCameraToInterest = 1,
        /// Moves the interest to the center of the view, without changing its distance from the camera. Does
        /// nothing if the target of the camera's node is part of the visible scene, such as a mesh, a bone or
        /// a node with children.
        eMoveInterestInFront = 2,
    };

    /// Copies the names, the properties, the camera and the current drag.
    KZemCameraManipulator& operator=(const KZemCameraManipulator& other);
    /// A reference clone has no camera until you call `Initialize`.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Sets the camera, and optionally aligns the camera or its interest. The manipulator changes the camera
    /// although the parameter is `const`. Ends the current drag if it belongs to a different camera.
    void Initialize(const KZemCamera& camera, eAlignment alignment = eNoAlignment);

    // Drags. Positions are in pixels.

    /// Starts a drag, and ends the current one. Returns false if the drag isn't possible, such as an orbit of
    /// an orthogonal camera. Does nothing and returns true if the action is `eNoAction` or unknown.
    bool ManipBegin(eAction action, int x, int y);
    /// Moves the camera according to the distance between the mouse and the start of the drag. If the mouse
    /// is exactly at the start, the camera stays where it is.
    bool ManipNotify(int x, int y);
    void ManipEnd();
    eAction GetCurrentAction() const;

    // Framing. `FrameAll` rotates the camera toward the center of all meshes, and `FrameSelected` toward the
    // center of the selected ones. The center is the average of the centers of their bounding boxes. The
    // position of the camera doesn't change, but the interest moves to the center. So these functions do
    // nothing if the target of the camera's node is part of the visible scene, such as a mesh, a bone or a
    // node with children.

    void FrameAll();
    void FrameSelected();

private:
    struct KState;
    std::unique_ptr<KState> mState;
};

}  // namespace zemsdk_vq_infra
