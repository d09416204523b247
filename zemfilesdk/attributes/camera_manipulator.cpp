#include "zemfilesdk/attributes/camera_manipulator.h"

#include <algorithm>
#include <cfloat>
#include <optional>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/math/geometry.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/world_position_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCameraManipulator);

namespace {

constexpr double kDegreesPerPixel = 0.5;
/// A dolly or a pan over this many pixels moves the camera by its distance from the interest.
constexpr double kPixelsPerDistance = 400;
constexpr double kHalfTurn = 180;

zemVectorTemplate3<double> ToValue(const KZemVector4& v)
{
    return {v.x, v.y, v.z};
}

KZemVector4 Normalized(KZemVector4 v)
{
    v.Normalize();
    return v;
}

/// Rotates `v` about the axis by an angle in degrees, following the right-hand rule. Returns `v` if the axis
/// is zero.
KZemVector4 Turn(const KZemVector4& v, double angle, const KZemVector4& axis)
{
    const KgeRMatrix turn = KgeMatrixRotation(angle, KgeTVector(axis.x, axis.y, axis.z));
    return KZemVector4(turn.m[0]) * v.x + KZemVector4(turn.m[1]) * v.y + KZemVector4(turn.m[2]) * v.z;
}

/// The axes of an upright camera that looks along `sight`. If the camera looks straight up or down, every
/// rotation about the line of sight counts as upright. The right axis is then as close as possible to
/// `rightAtPole`. A deviation from the vertical is ignored if its sine is at most `rounding`.
struct KBasis {
    KBasis(const KZemVector4& sight, const KZemVector4& worldUp, double rounding,
           const KZemVector4& rightAtPole)
        : mForward(sight.Length() == 0 ? KZemVector4(1, 0, 0) : Normalized(sight)),
          mRight(mForward.CrossProduct(worldUp))
    {
        if (mRight.Length() <= rounding) mRight = rightAtPole - mForward * rightAtPole.DotProduct(mForward);
        if (mRight.Length() <= rounding) mRight = KZemVector4(worldUp.z, worldUp.x, worldUp.y);
        mRight.Normalize();
        mUp = mRight.CrossProduct(mForward);
    }

    KZemVector4 mForward;
    KZemVector4 mRight;
    KZemVector4 mUp;
};

// The following functions expect a camera with a node.

/// Returns the global position of the target, or the camera's interest position if the node has no target.
KZemVector4 GetInterest(const KZemCamera& camera)
{
    KZemNode* target = camera.GetNode()->GetTarget();
    return target ? target->GetGlobalFromDefaultTake().GetT() : KZemVector4(camera.InterestPosition.Get());
}

/// Returns the sine of the largest angle by which rounding errors can tilt the line of sight. Nodes with a
/// target use the same tolerance to decide whether they look straight up or down.
double GetRounding(const KZemCamera& camera)
{
    KZemNode& node = *camera.GetNode();
    const KZemVector4 interest = GetInterest(camera);
    const double reach = node.GetTarget() ? KZemGetReach(*node.GetTarget()) : interest.Length();
    return KgeGetLeanOfRounding(interest.Distance(node.GetGlobalFromDefaultTake().GetT()),
                                KZemGetReach(node) + reach);
}

void SetInterest(KZemCamera& camera, const KZemVector4& interest)
{
    camera.InterestPosition.Set(ToValue(interest));
    if (KZemNode* target = camera.GetNode()->GetTarget()) KZemMoveInWorld(*target, interest);
}

/// Whether the interest can be moved without changing the visible scene. This isn't possible if the target is
/// a mesh or a bone, for example, or if it has children.
bool IsInterestFree(const KZemCamera& camera)
{
    const KZemNode* target = camera.GetNode()->GetTarget();
    if (!target) return true;
    const KZemNodeAttribute* attribute = target->GetNodeAttribute();
    const auto type = attribute ? attribute->GetAttributeType() : KZemNodeAttribute::eNull;
    return target->GetChildCount() == 0 &&
           (type == KZemNodeAttribute::eNull || type == KZemNodeAttribute::eMarker);
}

/// Moves the target back to `interest` if the target is a descendant of the camera's node. Such a target has
/// moved together with the camera.
void RestoreInterest(KZemCamera& camera, const KZemVector4& interest)
{
    KZemNode* target = camera.GetNode()->GetTarget();
    for (const KZemNode* ancestor = target; ancestor; ancestor = ancestor->GetParent()) {
        if (ancestor == camera.GetNode()) return KZemMoveInWorld(*target, interest);
    }
}

/// Returns the direction to the right in the view of a camera. `globalMatrix` is the global matrix of the
/// camera's node. The direction isn't always the Z axis of this matrix: negative scaling can reverse it.
KZemVector4 GetRight(const KZemXMatrix& globalMatrix)
{
    return Normalized(globalMatrix.GetRow(0).CrossProduct(globalMatrix.GetRow(1)));
}

void RotateToInterest(KZemCamera& camera)
{
    KZemNode& node = *camera.GetNode();
    const KZemXMatrix globalMatrix = node.GetGlobalFromDefaultTake();
    const KZemVector4 interest = GetInterest(camera);
    const KBasis basis(interest - globalMatrix.GetT(), KZemGetWorldUp(camera), GetRounding(camera),
                       GetRight(globalMatrix));
    KZemOrientInWorld(node, basis.mForward, basis.mUp);
    RestoreInterest(camera, interest);
}

bool CanOrbit(const KZemCamera& camera)
{
    return camera.CameraProjectionType.Get() != KZemCamera::eOrthogonal;
}

/// Returns the center of the mesh's bounding box, in the coordinate system of its control points.
KZemVector4 GetMiddle(const KZemMesh& mesh)
{
    const KZemVector4* points = mesh.GetControlPoints();
    const int pointCount = mesh.GetControlPointsCount();
    KZemVector4 middle(0, 0, 0);
    for (int axis = 0; axis < 3; ++axis) {
        double low = DBL_MAX, high = -DBL_MAX;
        for (int i = 0; i < pointCount; ++i) {
            low = std::min(low, points[i][axis]);
            high = std::max(high, points[i][axis]);
        }
        if (low <= high) middle[axis] = low + (high - low) / 2;
    }
    return middle;
}

/// Returns the average of the centers of the meshes in global coordinates, or no value if there are no
/// meshes.
std::optional<KZemVector4> ComputeCenter(const KZemScene& scene, bool selectedOnly)
{
    constexpr auto kSet = KZemNode::eSourceSet;
    KZemVector4 sum(0, 0, 0);
    int meshCount = 0;
    for (KZemNode* node : KZemSources<KZemNode>(scene)) {
        if (selectedOnly && !node->GetSelected()) continue;
        const KZemNodeAttribute* attribute = node->GetNodeAttribute();
        // This also skips subdivision surfaces, whose meshes are only different levels of the same surface.
        if (!attribute || attribute->GetAttributeType() != KZemNodeAttribute::eMesh) continue;

        const KZemXMatrix offset(node->GetGeometricTranslation(kSet), node->GetGeometricRotation(kSet),
                                 node->GetGeometricScaling(kSet));
        for (const KZemMesh* mesh : KZemSources<KZemMesh>(*node)) {
            sum += node->GetGlobalFromDefaultTake().MultT(offset.MultT(GetMiddle(*mesh)));
            ++meshCount;
        }
    }
    if (meshCount == 0) return std::nullopt;
    return sum / meshCount;
}

}  // namespace

struct KZemCameraManipulator::KState {
    /// Returns the camera, or null if it isn't in a scene or has no node.
    KZemCamera* GetUsableCamera() const
    {
        KZemCamera* camera = mCamera.Get();
        return camera && camera->GetScene() && camera->GetNode() ? camera : nullptr;
    }

    void Begin(const KZemCamera& camera, eAction action, const KZemVector2& mouse);
    /// Restarts the current drag at the last mouse position. Call this function after the view has changed in
    /// another way than by the drag.
    void RestartDrag();
    void PrepareSteps(const KZemCamera& camera);
    void Orbit(KZemCamera& camera, double dx, double dy) const;
    void Dolly(KZemCamera& camera, double dx, double dy) const;
    void Pan(KZemCamera& camera, double dx, double dy) const;
    void Frame(bool selectedOnly);

    KZemWeakPointer<KZemCamera> mCamera;
    eAction mAction = eNoAction;

    KZemVector2 mLastMouse;

    // State at the start of the drag.
    KZemVector2 mMouse;
    KZemVector4 mEye;
    KZemVector4 mInterest;
    /// Direction to the right, as seen in the view.
    KZemVector4 mRight;
    /// -1 if the camera is mirrored because its scene was converted to left-handed axes, otherwise 1.
    double mSide = 1;
    double mRounding = 0;
    double mRoll = 0;

    /// `mFirstStep` and `mSecondStep` are the horizontal and the vertical rotation axis of an orbit. For a
    /// pan, they are the movement for each pixel in x and in y.
    KZemVector4 mFirstStep;
    KZemVector4 mSecondStep;
    KZemVector4 mDollyStep;
};

void KZemCameraManipulator::KState::Begin(const KZemCamera& camera, eAction action, const KZemVector2& mouse)
{
    const KZemXMatrix& globalMatrix = camera.GetNode()->GetGlobalFromDefaultTake(KZemNode::eSourceSet, true);
    mEye = globalMatrix.GetT();
    mRight = GetRight(globalMatrix);
    const KZemAxisSystem axes = camera.GetScene()->GetGlobalSettings().GetAxisSystem();
    mSide = KgeDeterminant(globalMatrix) < 0 && axes.GetCoorSystem() == KZemAxisSystem::eLeftHanded ? -1 : 1;
    mInterest = GetInterest(camera);
    mRounding = GetRounding(camera);
    mRoll = camera.Roll.Get();
    mAction = action;
    mMouse = mLastMouse = mouse;
    PrepareSteps(camera);
}

void KZemCameraManipulator::KState::RestartDrag()
{
    const KZemCamera* camera = GetUsableCamera();
    if (camera && mAction != eNoAction) Begin(*camera, mAction, mLastMouse);
}

void KZemCameraManipulator::KState::PrepareSteps(const KZemCamera& camera)
{
    const KZemVector4 up = KZemGetWorldUp(camera);
    const KZemVector4 sight = mInterest - mEye;
    const KZemVector4 ahead = sight.Length() <= FLT_EPSILON ? KZemVector4(-1, 0, 0) : sight;
    const KBasis basis(ahead, up, mRounding, mRight);
    if (mAction == eOrbit) {
        mFirstStep = basis.mRight;
        mSecondStep = up;
    } else if (mAction == eDolly) {
        mDollyStep = ahead * (1 / kPixelsPerDistance);
    } else {
        const double step = sight.Length() / kPixelsPerDistance;
        mFirstStep = Turn(basis.mRight, mRoll * mSide, basis.mForward) * step;
        mSecondStep = basis.mUp * step;
    }
}

void KZemCameraManipulator::KState::Orbit(KZemCamera& camera, double dx, double dy) const
{
    const KZemNotificationBatch changes;
    const auto orbit = [&](const KZemVector4& v) {
        return Turn(Turn(v, -dy * kDegreesPerPixel, mFirstStep), -dx * kDegreesPerPixel, mSecondStep);
    };
    const KZemVector4 up = KZemGetWorldUp(camera);
    const KZemVector4 turnTableAxis = orbit(up);
    const auto move = [&](const KZemVector4& v) {
        return Turn(orbit(v), camera.TurnTable.Get() * mSide, turnTableAxis);
    };
    const KBasis start(mInterest - mEye, up, mRounding, mRight);
    const KZemVector4 sight = move(mInterest - mEye);
    const KBasis level(sight, up, mRounding, move(start.mRight));
    KZemOrientInWorld(*camera.GetNode(), level.mForward, level.mUp);
    KZemMoveInWorld(*camera.GetNode(), mInterest - sight);
    RestoreInterest(camera, mInterest);

    // The node always stays upright. So the view flips when the orbit passes the point above or below the
    // interest. Rotate it back with the roll.
    const bool isPastPole = move(start.mUp).DotProduct(level.mUp) < 0;
    const double otherRoll = mRoll < kHalfTurn ? mRoll + kHalfTurn : mRoll - kHalfTurn;
    camera.Roll.Set(isPastPole ? otherRoll : mRoll);
}

void KZemCameraManipulator::KState::Dolly(KZemCamera& camera, double dx, double dy) const
{
    const KZemNotificationBatch changes;
    const double step = mDollyStep.Length();
    const double nearPlane = camera.NearPlane.Get();
    const KZemVector4 eye = mEye + mDollyStep * (dx - dy);
    const double distanceLeft = (mInterest - eye).DotProduct(mDollyStep) / step;
    KZemMoveInWorld(*camera.GetNode(),
                    nearPlane > distanceLeft ? mInterest - mDollyStep * (nearPlane / step) : eye);
    RestoreInterest(camera, mInterest);
}

void KZemCameraManipulator::KState::Pan(KZemCamera& camera, double dx, double dy) const
{
    const KZemNotificationBatch changes;
    const KZemVector4 movement = mSecondStep * dy - mFirstStep * dx;
    KZemMoveInWorld(*camera.GetNode(), mEye + movement);
    SetInterest(camera, mInterest + movement);
    // Move the camera again: if it is a descendant of the target, it has moved with the target.
    KZemMoveInWorld(*camera.GetNode(), mEye + movement);
}

void KZemCameraManipulator::KState::Frame(bool selectedOnly)
{
    const KZemNotificationBatch changes;
    KZemCamera* camera = GetUsableCamera();
    const auto center =
        camera && IsInterestFree(*camera) ? ComputeCenter(*camera->GetScene(), selectedOnly) : std::nullopt;
    if (!center) return;
    SetInterest(*camera, *center);
    RotateToInterest(*camera);
    RestartDrag();
}

KZemCameraManipulator::KZemCameraManipulator(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mState(std::make_unique<KState>())
{
}

KZemCameraManipulator::~KZemCameraManipulator() = default;

KZemCameraManipulator& KZemCameraManipulator::operator=(const KZemCameraManipulator& other)
{
    const KZemNotificationBatch changes;
    if (this != &other) {
        KZemObject::operator=(other);
        CopyPropertiesFrom(other);
        *mState = *other.mState;
    }
    return *this;
}

KZemObject* KZemCameraManipulator::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemCameraManipulator>::Clone(*this, container, type);
}

void KZemCameraManipulator::Initialize(const KZemCamera& camera, eAlignment alignment)
{
    const KZemNotificationBatch changes;
    KZemCamera& driven = const_cast<KZemCamera&>(camera);
    if (mState->mCamera.Get() != &driven) ManipEnd();
    mState->mCamera = &driven;
    KZemNode* node = camera.GetNode();
    // Without an alignment, don't restart the current drag: hosts can call this function for every mouse
    // movement.
    if (!node || alignment == eNoAlignment) return;

    if (alignment == eTurnCameraToInterest) {
        RotateToInterest(driven);
    } else if (alignment == eMoveInterestInFront && IsInterestFree(camera)) {
        const KZemXMatrix globalMatrix = node->GetGlobalFromDefaultTake();
        const double distance = globalMatrix.GetT().Distance(GetInterest(camera));
        SetInterest(driven, globalMatrix.GetT() + Normalized(globalMatrix.GetRow(0)) * distance);
    }
    mState->RestartDrag();
}

bool KZemCameraManipulator::ManipBegin(eAction action, int x, int y)
{
    const KZemCamera* camera = mState->GetUsableCamera();
    if (!camera || (action == eOrbit && !CanOrbit(*camera))) return false;
    if (action != eOrbit && action != eDolly && action != ePan) return true;
    mState->Begin(*camera, action, KZemVector2(x, y));
    return true;
}

bool KZemCameraManipulator::ManipNotify(int x, int y)
{
    KZemCamera* camera = mState->GetUsableCamera();
    if (!camera || (mState->mAction == eOrbit && !CanOrbit(*camera))) return false;
    const double dx = x - mState->mMouse.x;
    const double dy = y - mState->mMouse.y;
    mState->mLastMouse.Set(x, y);
    if (dx == 0 && dy == 0) return true;
    switch (mState->mAction) {
        case eOrbit:
            mState->Orbit(*camera, dx * mState->mSide, dy);
            break;
        case eDolly:
            mState->Dolly(*camera, dx, dy);
            break;
        case ePan:
            mState->Pan(*camera, dx * mState->mSide, dy);
            break;
        case eNoAction:
            break;
    }
    return true;
}

void KZemCameraManipulator::ManipEnd()
{
    mState->mAction = eNoAction;
}

KZemCameraManipulator::eAction KZemCameraManipulator::GetCurrentAction() const
{
    return mState->mAction;
}

void KZemCameraManipulator::FrameAll()
{
    mState->Frame(false);
}

void KZemCameraManipulator::FrameSelected()
{
    mState->Frame(true);
}

}  // namespace zemsdk_vq_infra
