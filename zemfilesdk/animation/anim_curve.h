#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemAnimCurve;
class KZemAnimCurveKFCurve;

/// The data of a key, to pass to `KeyAdd` and `KeySet` of an animation curve. Each class of curves has its
/// own class of keys.
class ZEMSDK_API KZemAnimCurveKey {
public:
    KZemAnimCurveKey() = default;
    KZemAnimCurveKey(const KZemAnimCurveKey&) = default;
    KZemAnimCurveKey& operator=(const KZemAnimCurveKey&) = default;
    virtual ~KZemAnimCurveKey();

    virtual KTime GetTime() const;
    virtual void SetTime(const KTime& time);

private:
    KTime mTime;
};

/// Base class of animation curves: objects that describe how a number changes over time.
///
/// The library provides one class of curves, `KZemAnimCurveKFCurve`. To create a curve, call
/// `KZemAnimCurveKFCurve::Create`. `KZemAnimCurve::Create` returns null, unless the host has set a create
/// function (`SdkManagerCreate`) before it created its first SDK manager. Curves can't be cloned.
class ZEMSDK_API KZemAnimCurve : public KZemObject {
    KZEM_DECLARE_OBJECT_BASE(KZemAnimCurve);

public:
    enum EExtrapolationType : uint32_t {
        eExtrapolationConstant = KFCURVE_EXTRAP_CONSTANT,
        eExtrapolationRepetition = KFCURVE_EXTRAP_REPETITION,
        eExtrapolationMirror = KFCURVE_EXTRAP_MIRROR,
        eExtrapolationKeepSlope = KFCURVE_EXTRAP_KEEP_SLOPE,
    };

    /// Copies only the names, not the keys.
    KZemAnimCurve& operator=(const KZemAnimCurve& other);

    // Extrapolation. The curve stores these settings for hosts and files. Setting them doesn't affect
    // `Evaluate`.
    EExtrapolationType GetPreExtrapolation() const { return mPreExtrapolation; }
    void SetPreExtrapolation(EExtrapolationType type) { mPreExtrapolation = type; }
    uint32_t GetPreExtrapolationCount() const { return mPreExtrapolationCount; }
    void SetPreExtrapolationCount(uint32_t count) { mPreExtrapolationCount = count; }
    EExtrapolationType GetPostExtrapolation() const { return mPostExtrapolation; }
    void SetPostExtrapolation(EExtrapolationType type) { mPostExtrapolation = type; }
    uint32_t GetPostExtrapolationCount() const { return mPostExtrapolationCount; }
    void SetPostExtrapolationCount(uint32_t count) { mPostExtrapolationCount = count; }

    virtual void KeyClear() = 0;
    virtual int KeyGetCount() const = 0;
    /// Adds a key and returns its index. Returns -1 if `key` is of the wrong class for this curve. To speed
    /// up the search for the position, pass the index of a nearby key in `last`. Afterwards, `last` contains
    /// the index of the new key.
    virtual int KeyAdd(KTime time, const KZemAnimCurveKey& key, int* last = nullptr) = 0;
    /// Replaces a key. Returns false if `key` is of the wrong class for this curve, or if its time isn't
    /// between the times of the adjacent keys.
    virtual bool KeySet(int index, const KZemAnimCurveKey& key) = 0;
    /// Returns the time of a key, or `KFCURVE_INFINITE_TIME` if there is no such key.
    virtual KTime KeyGetTime(int index) const;
    /// Sets the time of a key. The new time must be between the times of the adjacent keys.
    virtual void KeySetTime(int index, KTime time);
    using KZemObject::Evaluate;
    virtual float Evaluate(KTime time, int* last = nullptr) const = 0;
    virtual float EvaluateIndex(double index) const = 0;
    /// Gets the times of the first and the last key. Returns false if there are fewer than two keys.
    virtual bool GetTimeInterval(KTime& start, KTime& stop) const;

    /// `Store` writes the keys into the current block of a native file, and `Retrieve` reads them from there.
    virtual bool Store(KZem* file) = 0;
    virtual bool Retrieve(KZem* file) = 0;

private:
    EExtrapolationType mPreExtrapolation;
    uint32_t mPreExtrapolationCount;
    EExtrapolationType mPostExtrapolation;
    uint32_t mPostExtrapolationCount;
};

/// A key of a `KZemAnimCurveKFCurve`.
class ZEMSDK_API KZemAnimCurveKFCurveKey : public KZemAnimCurveKey {
public:
    /// Sets the time of this object and of `mKey`.
    void SetTime(const KTime& time) override;

    /// The value, the interpolation and the tangents of the key.
    KFCurveKey mKey;
};

/// An animation curve that stores its keys in a `KFCurve`.
///
/// Functions that also exist in `KFCurve` do the same here, but they check the index of the key first. If
/// there is no key with this index, setters do nothing and getters return 0, unless their comments say
/// otherwise.
class ZEMSDK_API KZemAnimCurveKFCurve : public KZemAnimCurve {
    KZEM_DECLARE_OBJECT(KZemAnimCurveKFCurve);

public:
    KZemAnimCurveKFCurve& operator=(const KZemAnimCurveKFCurve&) = delete;

    void KeyClear() override;
    int KeyGetCount() const override;
    int KeyAdd(KTime time, const KZemAnimCurveKey& key, int* last = nullptr) override;
    bool KeySet(int index, const KZemAnimCurveKey& key) override;
    KTime KeyGetTime(int index) const override;
    void KeySetTime(int index, KTime time) override;
    using KZemAnimCurve::Evaluate;
    float Evaluate(KTime time, int* last = nullptr) const override;
    float EvaluateIndex(double index) const override;
    /// Gets the times of the first and the last key. If there are fewer than two keys, returns false and
    /// doesn't change `start` and `stop`.
    bool GetTimeInterval(KTime& start, KTime& stop) const override;
    bool Store(KZem* file) override;
    bool Retrieve(KZem* file) override;

    float EvaluateLeftDerivative(KTime time, int* last = nullptr) const;
    float EvaluateRightDerivative(KTime time, int* last = nullptr) const;

    KZemAnimCurveKFCurveKey KeyGet(int index) const;
    int KeyAdd(KTime time, const KZemAnimCurveKFCurveKey& key, int* last = nullptr);
    int KeyInsert(KTime time, int* last = nullptr);
    bool KeyScaleValue(float factor);
    bool KeyScaleValueAndTangeant(float factor);

    // Setting keys. If the index equals the number of keys, a new key is appended.

    bool KeySet(int index, const KZemAnimCurveKFCurveKey& key);
    void KeySet(int index, KTime time, float value, uint32_t interpolation, uint32_t tangentMode,
                float data0 = 0.0f, float data1 = 0.0f, uint32_t weightedMode = 0,
                float weight0 = KFCURVE_DEFAULT_WEIGHT, float weight1 = KFCURVE_DEFAULT_WEIGHT,
                float velocity0 = 0.0f, float velocity1 = 0.0f);
    void KeySetTCB(int index, KTime time, float value, float tension = 0.0f, float continuity = 0.0f,
                   float bias = 0.0f);

    // Values, interpolation and tangent modes.

    float KeyGetValue(int index) const { return HasKey(index) ? mCurve->KeyGetValue(index) : 0.0f; }
    void KeySetValue(int index, float value)
    {
        if (HasKey(index)) mCurve->KeySetValue(index, value);
    }
    void KeyIncValue(int index, float delta)
    {
        if (HasKey(index)) mCurve->KeyIncValue(index, delta);
    }
    void KeyMultValue(int index, float factor)
    {
        if (HasKey(index)) mCurve->KeyMultValue(index, factor);
    }
    /// Returns the interpolation from a key to the next one, or `KFCURVE_INTERP_CUBIC` if the index is
    /// invalid.
    uint32_t KeyGetInterpolation(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetInterpolation(index) : KFCURVE_INTERP_CUBIC;
    }
    void KeySetInterpolation(int index, uint32_t interpolation)
    {
        if (HasKey(index)) mCurve->KeySetInterpolation(index, interpolation);
    }
    uint32_t KeyGetConstantMode(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetConstantMode(index) : 0;
    }
    void KeySetConstantMode(int index, uint32_t mode)
    {
        if (HasKey(index)) mCurve->KeySetConstantMode(index, mode);
    }
    /// Returns the tangent flags of a key, or `KFCURVE_TAN_AUTO` if the index is invalid.
    uint32_t KeyGetTangeantMode(int index, bool withOverrides = false) const
    {
        return HasKey(index) ? mCurve->KeyGetTangeantMode(index, withOverrides) : KFCURVE_TAN_AUTO;
    }
    void KeySetTangeantMode(int index, uint32_t mode)
    {
        if (HasKey(index)) mCurve->KeySetTangeantMode(index, mode);
    }
    bool KeyGetBreak(int index) const { return HasKey(index) && mCurve->KeyGetBreak(index); }
    void KeySetBreak(int index, bool on)
    {
        if (HasKey(index)) mCurve->KeySetBreak(index, on);
    }

    // Tangents.

    float KeyGetLeftDerivative(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetLeftDerivative(index) : 0.0f;
    }
    float KeyGetRightDerivative(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetRightDerivative(index) : 0.0f;
    }
    void KeySetLeftDerivative(int index, float derivative)
    {
        if (HasKey(index)) mCurve->KeySetLeftDerivative(index, derivative);
    }
    void KeySetRightDerivative(int index, float derivative)
    {
        if (HasKey(index)) mCurve->KeySetRightDerivative(index, derivative);
    }
    float KeyGetLeftAuto(int index, bool applyClamp = false) const
    {
        return HasKey(index) ? mCurve->KeyGetLeftAuto(index, applyClamp) : 0.0f;
    }
    float KeyGetRightAuto(int index, bool applyClamp = false) const
    {
        return HasKey(index) ? mCurve->KeyGetRightAuto(index, applyClamp) : 0.0f;
    }
    float KeyGetLeftTangeantWeight(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetLeftTangeantWeight(index) : 0.0f;
    }
    float KeyGetRightTangeantWeight(int index) const
    {
        return HasKey(index) ? mCurve->KeyGetRightTangeantWeight(index) : 0.0f;
    }
    void KeySetLeftTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        if (HasKey(index)) mCurve->KeySetLeftTangeantWeight(index, weight, adjustTangent);
    }
    void KeySetRightTangeantWeight(int index, float weight, bool adjustTangent = false)
    {
        if (HasKey(index)) mCurve->KeySetRightTangeantWeight(index, weight, adjustTangent);
    }
    bool KeyIsLeftTangeantWeighted(int index) const
    {
        return HasKey(index) && mCurve->KeyIsLeftTangeantWeighted(index);
    }
    bool KeyIsRightTangeantWeighted(int index) const
    {
        return HasKey(index) && mCurve->KeyIsRightTangeantWeighted(index);
    }
    void KeyMultTangeant(int index, float factor)
    {
        if (HasKey(index)) mCurve->KeyMultTangeant(index, factor);
    }

protected:
    void Construct(const KZemObject* from) override;
    void Destruct(bool recursive, bool dependents) override;

private:
    friend struct KZemConversion;

    bool HasKey(int index) const { return mCurve && index >= 0 && index < mCurve->KeyGetCount(); }
    // Ensures that there is memory for the key `index`. Returns false if this index is negative or greater
    // than the number of keys.
    bool MakeRoom(int index);

    std::unique_ptr<KFCurve> mCurve;
};

}  // namespace zemsdk_vq_infra
