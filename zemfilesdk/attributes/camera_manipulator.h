#pragma once

#include <memory>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemCamera;

/// Steers a camera with the mouse: `ManipBegin` when the button goes down, `ManipNotify` at every move,
/// `ManipEnd` when it goes up. Each move counts from the start of the drag, so the way there doesn't matter.
///
/// It works with places in the world, as the values of the properties have them without any curve: parents,
/// pivots, pre- and post-rotations count. With a target, the interest is where that stands. What it writes is
/// the translation and rotation of the camera's node, the camera's interest and roll, and the translation of
/// the target. Drags and framing need a camera that is in a scene and on a node; without one, and after it
/// was destroyed, they answer false or do nothing.
class ZEMSDK_API KZemCameraManipulator : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemCameraManipulator);

public:
    enum eAction : int {
        eNoAction = 0,
        /// Around the interest, half a degree for each pixel. Refused for an orthogonal camera.
        eOrbit = 1,
        /// Towards the interest as x grows or y falls, and no closer to it than the near plane.
        eDolly = 2,
        /// Eye and interest together, across the view.
        ePan = 3,
    };

    enum eAlignment : int {
        eNoAlignment = 0,
        eTurnCameraToInterest = 1,
        /// At the distance that it has.
        eMoveInterestInFront = 2,
    };

    /// Copies the names, the properties, the camera and the drag under way.
    KZemCameraManipulator& operator=(const KZemCameraManipulator& other);
    /// A reference clone has no camera.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    /// Chooses the camera, which is changed from then on although it is passed as constant. A drag of another
    /// camera ends.
    void Initialize(const KZemCamera& camera, eAlignment alignment = eNoAlignment);

    // Drags, in pixels.

    /// Replaces a drag under way. An unknown action changes nothing, and is no failure.
    bool ManipBegin(eAction action, int x, int y);
    /// Changes nothing at the position where the drag began.
    bool ManipNotify(int x, int y);
    void ManipEnd();
    eAction GetCurrentAction() const;

    // Both turn the camera, where it stands, to the mean of the centres of the meshes' boxes. They do nothing
    // while it aims at a part of the scene, such as a mesh, a bone or a node with children: that would have
    // to move there. `eMoveInterestInFront` leaves such a target in its place too.

    void FrameAll();
    void FrameSelected();

private:
    struct KState;
    std::unique_ptr<KState> mState;
};

}  // namespace zemsdk_vq_infra
