#include "zemfilesdk/animation/anim_curve.h"

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT_BASE(KZemAnimCurve);
KZEM_BIND_OBJECT(KZemAnimCurveKFCurve);

// Keys.

KZemAnimCurveKey::~KZemAnimCurveKey() = default;

KTime KZemAnimCurveKey::GetTime() const
{
    return mTime;
}

void KZemAnimCurveKey::SetTime(const KTime& time)
{
    mTime = time;
}

void KZemAnimCurveKFCurveKey::SetTime(const KTime& time)
{
    KZemAnimCurveKey::SetTime(time);
    mKey.SetTime(time);
}

// The base class of curves.

KZemAnimCurve::KZemAnimCurve(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mPreExtrapolation(eExtrapolationConstant), mPreExtrapolationCount(0),
      mPostExtrapolation(eExtrapolationConstant), mPostExtrapolationCount(0)
{
}

KZemAnimCurve::~KZemAnimCurve() = default;

KZemAnimCurve& KZemAnimCurve::operator=(const KZemAnimCurve& other)
{
    KZemObject::operator=(other);
    return *this;
}

KTime KZemAnimCurve::KeyGetTime(int) const
{
    return KFCURVE_INFINITE_TIME;
}

void KZemAnimCurve::KeySetTime(int, KTime) {}

bool KZemAnimCurve::GetTimeInterval(KTime& start, KTime& stop) const
{
    start = stop = KTime(0);
    return false;
}

// Curves that store their keys in a `KFCurve`.

KZemAnimCurveKFCurve::KZemAnimCurveKFCurve(KZemSdkManager& manager, const char* name)
    : KZemAnimCurve(manager, name)
{
}

KZemAnimCurveKFCurve::~KZemAnimCurveKFCurve() = default;

void KZemAnimCurveKFCurve::Construct(const KZemObject* from)
{
    KZemAnimCurve::Construct(from);
    mCurve.reset(KFCurveCreate());
}

void KZemAnimCurveKFCurve::Destruct(bool recursive, bool dependents)
{
    mCurve.reset();
    KZemAnimCurve::Destruct(recursive, dependents);
}

void KZemAnimCurveKFCurve::KeyClear()
{
    if (mCurve) mCurve->KeyClear();
}

int KZemAnimCurveKFCurve::KeyGetCount() const
{
    return mCurve ? mCurve->KeyGetCount() : 0;
}

KZemAnimCurveKFCurveKey KZemAnimCurveKFCurve::KeyGet(int index) const
{
    KZemAnimCurveKFCurveKey key;
    if (HasKey(index)) {
        key.mKey = mCurve->KeyGet(index);
        key.SetTime(key.mKey.GetTime());
    }
    return key;
}

int KZemAnimCurveKFCurve::KeyAdd(KTime time, const KZemAnimCurveKey& key, int* last)
{
    const auto* added = dynamic_cast<const KZemAnimCurveKFCurveKey*>(&key);
    return added ? KeyAdd(time, *added, last) : -1;
}

int KZemAnimCurveKFCurve::KeyAdd(KTime time, const KZemAnimCurveKFCurveKey& key, int* last)
{
    return mCurve ? mCurve->KeyAdd(time, key.mKey, last) : 0;
}

int KZemAnimCurveKFCurve::KeyInsert(KTime time, int* last)
{
    return mCurve ? mCurve->KeyInsert(time, last) : 0;
}

bool KZemAnimCurveKFCurve::KeyScaleValue(float factor)
{
    return mCurve && mCurve->KeyScaleValue(false, factor);
}

bool KZemAnimCurveKFCurve::KeyScaleValueAndTangeant(float factor)
{
    return mCurve && mCurve->KeyScaleValueAndTangeant(false, factor);
}

bool KZemAnimCurveKFCurve::MakeRoom(int index)
{
    if (!mCurve || index < 0 || index > mCurve->KeyGetCount()) return false;
    mCurve->ResizeKeyBuffer(index + 1);
    return true;
}

bool KZemAnimCurveKFCurve::KeySet(int index, const KZemAnimCurveKey& key)
{
    const auto* written = dynamic_cast<const KZemAnimCurveKFCurveKey*>(&key);
    return written && KeySet(index, *written);
}

bool KZemAnimCurveKFCurve::KeySet(int index, const KZemAnimCurveKFCurveKey& key)
{
    return MakeRoom(index) && mCurve->KeySet(index, key.mKey);
}

void KZemAnimCurveKFCurve::KeySet(int index, KTime time, float value, uint32_t interpolation,
                                  uint32_t tangentMode, float data0, float data1, uint32_t weightedMode,
                                  float weight0, float weight1, float velocity0, float velocity1)
{
    if (!MakeRoom(index)) return;
    mCurve->KeySet(index, time, value, interpolation, tangentMode, data0, data1, weightedMode, weight0,
                   weight1, velocity0, velocity1);
}

void KZemAnimCurveKFCurve::KeySetTCB(int index, KTime time, float value, float tension, float continuity,
                                     float bias)
{
    if (MakeRoom(index)) mCurve->KeySetTCB(index, time, value, tension, continuity, bias);
}

KTime KZemAnimCurveKFCurve::KeyGetTime(int index) const
{
    return HasKey(index) ? mCurve->KeyGetTime(index) : KFCURVE_INFINITE_TIME;
}

void KZemAnimCurveKFCurve::KeySetTime(int index, KTime time)
{
    if (HasKey(index)) mCurve->KeySetTime(index, time);
}

bool KZemAnimCurveKFCurve::GetTimeInterval(KTime& start, KTime& stop) const
{
    const int count = KeyGetCount();
    if (count < 2) return false;
    start = mCurve->KeyGetTime(0);
    stop = mCurve->KeyGetTime(count - 1);
    return true;
}

float KZemAnimCurveKFCurve::Evaluate(KTime time, int* last) const
{
    return mCurve ? mCurve->Evaluate(time, last) : 0.0f;
}

float KZemAnimCurveKFCurve::EvaluateIndex(double index) const
{
    return mCurve ? mCurve->EvaluateIndex(index) : 0.0f;
}

float KZemAnimCurveKFCurve::EvaluateLeftDerivative(KTime time, int* last) const
{
    return mCurve ? mCurve->EvaluateLeftDerivative(time, last) : 0.0f;
}

float KZemAnimCurveKFCurve::EvaluateRightDerivative(KTime time, int* last) const
{
    return mCurve ? mCurve->EvaluateRightDerivative(time, last) : 0.0f;
}

bool KZemAnimCurveKFCurve::Store(KZem* file)
{
    if (!mCurve) return false;
    const KFCurve& own = *mCurve;
    if (own.GetPreExtrapolation() == GetPreExtrapolation() &&
        own.GetPreExtrapolationCount() == GetPreExtrapolationCount() &&
        own.GetPostExtrapolation() == GetPostExtrapolation() &&
        own.GetPostExtrapolationCount() == GetPostExtrapolationCount())
        return mCurve->ZemStore(file, false, false, false);
    // The extrapolation settings of this object are saved, but must not affect `Evaluate`. So don't set them
    // in `mCurve`, but in a copy of it.
    KFCurve stored(own);
    stored.SetPreExtrapolation(GetPreExtrapolation());
    stored.SetPreExtrapolationCount(GetPreExtrapolationCount());
    stored.SetPostExtrapolation(GetPostExtrapolation());
    stored.SetPostExtrapolationCount(GetPostExtrapolationCount());
    return stored.ZemStore(file, false, false, false);
}

bool KZemAnimCurveKFCurve::Retrieve(KZem* file)
{
    if (!mCurve || !mCurve->ZemRetrieve(file, false, false)) return false;
    SetPreExtrapolation(EExtrapolationType(mCurve->GetPreExtrapolation()));
    SetPreExtrapolationCount(mCurve->GetPreExtrapolationCount());
    SetPostExtrapolation(EExtrapolationType(mCurve->GetPostExtrapolation()));
    SetPostExtrapolationCount(mCurve->GetPostExtrapolationCount());
    return true;
}

}  // namespace zemsdk_vq_infra
