#include "zemfilesdk/attributes/camera_manipulator.h"

#include <algorithm>
#include <cfloat>
#include <optional>

#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/core/change_hold_p.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/math/geometry.h"
#include "zemfilesdk/scene/axis_system.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemCameraManipulator);

namespace {

constexpr double kDegreesPerPixel = 0.5;
/// A dolly or a pan over this many pixels moves by the distance between eye and interest.
constexpr double kPixelsPerDistance = 400;

zemVectorTemplate3<double> ToValue(const KZemVector4& v)
{
    return {v.x, v.y, v.z};
}

KZemVector4 Normalized(KZemVector4 v)
{
    v.Normalize();
    return v;
}

/// By the right-hand rule; a zero axis turns nothing.
KZemVector4 Turn(const KZemVector4& v, double angle, const KZemVector4& axis)
{
    const KgeRMatrix turn = KgeMatrixRotation(angle, KgeTVector(axis.x, axis.y, axis.z));
    return KZemVector4(turn.m[0]) * v.x + KZemVector4(turn.m[1]) * v.y + KZemVector4(turn.m[2]) * v.z;
}

KZemVector4 GetWorldUp(const KZemCamera& camera)
{
    const KZemScene* scene = camera.GetScene();
    int sign = 0;
    const bool isZUp =
        scene && scene->GetGlobalSettings().GetAxisSystem().GetUpVector(sign) == KZemAxisSystem::eUpZ;
    return isZUp ? KZemVector4(0, 0, 1) : KZemVector4(0, 1, 0);
}

/// The axes of an upright camera. Looking along the world's up it has neither a right nor an up.
struct KBasis {
    KBasis(const KZemVector4& eye, const KZemVector4& interest, const KZemVector4& worldUp)
        : mForward(eye.Distance(interest) == 0 ? KZemVector4(1, 0, 0) : Normalized(interest - eye)),
          mRight(Normalized(mForward.CrossProduct(worldUp))), mUp(mRight.CrossProduct(mForward))
    {
    }

    KZemVector4 mForward;
    KZemVector4 mRight;
    KZemVector4 mUp;
};

// These three take a camera that is on a node.

void SetEye(KZemCamera& camera, const KZemVector4& eye)
{
    camera.GetNode()->mLclTranslation.Set(ToValue(eye));
}

void SetInterest(KZemCamera& camera, const KZemVector4& interest)
{
    camera.InterestPosition.Set(ToValue(interest));
    if (KZemNode* target = camera.GetNode()->GetTarget()) target->mLclTranslation.Set(ToValue(interest));
}

void TurnToInterest(KZemCamera& camera)
{
    KZemNode& node = *camera.GetNode();
    const KBasis basis(node.mLclTranslation.Get(), camera.InterestPosition.Get(), GetWorldUp(camera));
    KZemMatrix rotation;
    rotation.SetRow(0, basis.mForward);
    rotation.SetRow(1, basis.mUp);
    rotation.SetRow(2, basis.mRight);
    KZemVector4 angles;
    KgeMatrixToEulerXYZ(angles, rotation);
    node.mLclRotation.Set(ToValue(angles));
}

bool CanOrbit(const KZemCamera& camera)
{
    return camera.CameraProjectionType.Get() != KZemCamera::eOrthogonal;
}

/// In single precision; none without meshes.
std::optional<KZemVector4> ComputeCentre(const KZemScene& scene, bool selectedOnly)
{
    float sum[3] = {};
    int meshCount = 0;
    for (KZemNode* node : KZemSources<KZemNode>(scene)) {
        if (selectedOnly && !node->GetSelected()) continue;
        const KZemNodeAttribute* attribute = node->GetNodeAttribute();
        if (!attribute || attribute->GetAttributeType() != KZemNodeAttribute::eMesh) continue;

        const KZemVector4* points = node->GetMesh()->GetControlPoints();
        const int pointCount = node->GetMesh()->GetControlPointsCount();
        KZemVector4 translation;
        node->GetDefaultT(translation);
        for (int axis = 0; axis < 3; ++axis) {
            double low = FLT_MAX;
            double high = -FLT_MAX;
            for (int i = 0; i < pointCount; ++i) {
                low = std::min(low, points[i][axis]);
                high = std::max(high, points[i][axis]);
            }
            sum[axis] += float(float(low == FLT_MAX ? 0 : low) + translation[axis]);
            sum[axis] += float(float(high == -FLT_MAX ? 0 : high) + translation[axis]);
        }
        ++meshCount;
    }
    if (meshCount == 0) return std::nullopt;
    const float share = 1 / (2 * float(meshCount));
    return KZemVector4(sum[0] * share, sum[1] * share, sum[2] * share);
}

}  // namespace

struct KZemCameraManipulator::KState {
    /// Null unless it is in a scene and on a node.
    KZemCamera* GetUsableCamera() const
    {
        KZemCamera* camera = mCamera.Get();
        return camera && camera->GetScene() && camera->GetNode() ? camera : nullptr;
    }

    void Capture();
    void PrepareSteps(const KZemCamera& camera);
    void Orbit(KZemCamera& camera, double dx, double dy) const;
    void Dolly(KZemCamera& camera, double dx, double dy) const;
    void Pan(KZemCamera& camera, double dx, double dy) const;
    void Frame(bool selectedOnly);

    KZemWeakPointer<KZemCamera> mCamera;
    eAction mAction = eNoAction;

    // At the start of the drag.
    KZemVector2 mMouse;
    KZemVector4 mEye;
    KZemVector4 mInterest;
    double mRoll = 0;

    /// Orbit: the level axis and the upright one. Pan: the way for a pixel in x and for one in y.
    KZemVector4 mFirstStep;
    KZemVector4 mSecondStep;
    KZemVector4 mDollyStep;
};

void KZemCameraManipulator::KState::Capture()
{
    if (const KZemCamera* camera = GetUsableCamera()) {
        mEye = camera->GetNode()->mLclTranslation.Get();
        mInterest = camera->InterestPosition.Get();
    }
}

void KZemCameraManipulator::KState::PrepareSteps(const KZemCamera& camera)
{
    const KZemVector4 up = GetWorldUp(camera);
    const KZemVector4 sight = mInterest - mEye;
    const KZemVector4 ahead = sight.Length() <= FLT_EPSILON ? KZemVector4(-1, 0, 0) : sight;
    if (mAction == eOrbit) {
        mFirstStep = Normalized(sight.CrossProduct(up));
        mSecondStep = up;
    } else if (mAction == eDolly) {
        mDollyStep = ahead * (1 / kPixelsPerDistance);
    } else {
        const KZemVector4 forward = Normalized(ahead);
        const KZemVector4 right = Normalized(forward.CrossProduct(up));
        const double step = sight.Length() / kPixelsPerDistance;
        mFirstStep = Turn(right, mRoll, forward) * step;
        mSecondStep = right.CrossProduct(forward) * step;
    }
}

void KZemCameraManipulator::KState::Orbit(KZemCamera& camera, double dx, double dy) const
{
    const KZemChangeHold changes;
    const auto orbit = [&](const KZemVector4& v) {
        return Turn(Turn(v, -dy * kDegreesPerPixel, mFirstStep), -dx * kDegreesPerPixel, mSecondStep);
    };
    const KZemVector4 up = GetWorldUp(camera);
    const KZemVector4 eye = mInterest + Turn(orbit(mEye - mInterest), camera.TurnTable.Get(), orbit(up));
    SetEye(camera, eye);
    TurnToInterest(camera);

    // The node stays upright. When its up comes to oppose that of the start, the roll turns the picture back.
    const bool upsOppose = KBasis(mEye, mInterest, up).mUp.DotProduct(KBasis(eye, mInterest, up).mUp) < 0;
    camera.Roll.Set(upsOppose ? mRoll + 180 : mRoll);
}

void KZemCameraManipulator::KState::Dolly(KZemCamera& camera, double dx, double dy) const
{
    const KZemChangeHold changes;
    const double step = mDollyStep.Length();
    const double nearPlane = camera.NearPlane.Get();
    const KZemVector4 eye = mEye + mDollyStep * (dx - dy);
    const double distanceLeft = (mInterest - eye).DotProduct(mDollyStep) / step;
    SetEye(camera, nearPlane > distanceLeft ? mInterest - mDollyStep * (nearPlane / step) : eye);
}

void KZemCameraManipulator::KState::Pan(KZemCamera& camera, double dx, double dy) const
{
    const KZemChangeHold changes;
    const KZemVector4 way = mSecondStep * dy - mFirstStep * dx;
    SetEye(camera, mEye + way);
    SetInterest(camera, mInterest + way);
}

void KZemCameraManipulator::KState::Frame(bool selectedOnly)
{
    const KZemChangeHold changes;
    KZemCamera* camera = GetUsableCamera();
    const auto centre = camera ? ComputeCentre(*camera->GetScene(), selectedOnly) : std::nullopt;
    if (!centre) return;
    Capture();
    SetInterest(*camera, *centre);
    TurnToInterest(*camera);
}

KZemCameraManipulator::KZemCameraManipulator(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mState(std::make_unique<KState>())
{
}

KZemCameraManipulator::~KZemCameraManipulator() = default;

KZemCameraManipulator& KZemCameraManipulator::operator=(const KZemCameraManipulator& other)
{
    const KZemChangeHold changes;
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
    KZemCamera& driven = const_cast<KZemCamera&>(camera);
    mState->mCamera = &driven;
    mState->Capture();
    const KZemNode* node = camera.GetNode();
    if (!node) return;

    if (alignment == eTurnCameraToInterest) {
        TurnToInterest(driven);
    } else if (alignment == eMoveInterestInFront) {
        // From the camera itself: outside a scene nothing was captured.
        const KZemVector4 eye = node->mLclTranslation.Get();
        const KZemXMatrix place(eye, node->mLclRotation.Get(), {1, 1, 1});
        SetInterest(driven, place.MultT({eye.Distance(camera.InterestPosition.Get()), 0, 0}));
    }
}

bool KZemCameraManipulator::ManipBegin(eAction action, int x, int y)
{
    const KZemCamera* camera = mState->GetUsableCamera();
    if (!camera || (action == eOrbit && !CanOrbit(*camera))) return false;
    if (action != eOrbit && action != eDolly && action != ePan) return true;
    mState->mAction = action;
    mState->mMouse.Set(x, y);
    mState->mRoll = camera->Roll.Get();
    mState->Capture();
    mState->PrepareSteps(*camera);
    return true;
}

bool KZemCameraManipulator::ManipNotify(int x, int y)
{
    KZemCamera* camera = mState->GetUsableCamera();
    if (!camera || (mState->mAction == eOrbit && !CanOrbit(*camera))) return false;
    const double dx = x - mState->mMouse.x;
    const double dy = y - mState->mMouse.y;
    if (dx == 0 && dy == 0) return true;
    switch (mState->mAction) {
        case eOrbit:
            mState->Orbit(*camera, dx, dy);
            break;
        case eDolly:
            mState->Dolly(*camera, dx, dy);
            break;
        case ePan:
            mState->Pan(*camera, dx, dy);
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
