#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/base/compiler_p.h"

namespace zemsdk_vq_infra {

/// Makes a curve send a single event for all changes in a scope. Calls `KeyModifyBegin` in the constructor
/// and `KeyModifyEnd` in the destructor.
class KFCurveModification {
public:
    explicit KFCurveModification(KFCurve& curve) : mCurve(curve) { mCurve.KeyModifyBegin(); }
    ~KFCurveModification() { mCurve.KeyModifyEnd(); }
    KFCurveModification(const KFCurveModification&) = delete;
    KFCurveModification& operator=(const KFCurveModification&) = delete;

private:
    KFCurve& mCurve;
};

/// Returns the number of ticks from one time to a later one. The result can be too large for a KTime, since a
/// curve can have keys at both `KFCURVE_MINUS_INFINITE_TIME` and `KFCURVE_INFINITE_TIME`.
inline uint64_t KFCurveGetTicks(KTime from, KTime to)
{
    return uint64_t(to.Get()) - uint64_t(from.Get());
}

inline double KFCurveGetSeconds(KTime from, KTime to)
{
    return double(KFCurveGetTicks(from, to)) / double(KTime::kSecondTicks);
}

/// Adds an offset to a time. Infinite times stay infinite. The result is also infinite if the sum is beyond
/// the range of finite times.
inline KTime KFCurveMoveTime(KTime time, KTime offset)
{
    if (time >= KFCURVE_INFINITE_TIME) return KFCURVE_INFINITE_TIME;
    if (time <= KFCURVE_MINUS_INFINITE_TIME) return KFCURVE_MINUS_INFINITE_TIME;
    int64_t sum;
    if (KAddOverflows(time.Get(), offset.Get(), sum))
        return offset.Get() > 0 ? KFCURVE_INFINITE_TIME : KFCURVE_MINUS_INFINITE_TIME;
    return sum < KFCURVE_MINUS_INFINITE_TIME.Get() ? KFCURVE_MINUS_INFINITE_TIME : KTime(sum);
}

/// Returns the slope of the straight line from a key to the next one, in value per second.
inline float KFCurveGetSlope(const KFCurve& curve, int index)
{
    return (curve.KeyGetValue(index + 1) - curve.KeyGetValue(index)) /
           float(KFCurveGetSeconds(curve.KeyGetTime(index), curve.KeyGetTime(index + 1)));
}

/// Returns the slope that a key would have on its left side with this tension, continuity and bias. Ignores
/// the actual tangents of the key. `index` must not be 0.
ZEMSDK_API float KFCurveGetTCBLeftDerivative(const KFCurve& curve, int index, float tension, float continuity,
                                             float bias);

/// Restores the left tangent of a key. The previous key stores this tangent, so call the function after the
/// previous key was added, removed or replaced. Unlike `KeySetLeftDerivativeInfo`, never changes the right
/// tangent. Does nothing if the key is the first one or doesn't exist.
void KFCurveRestoreLeftSide(KFCurve& curve, int index, const KFCurveTangeantInfo& info);

/// Sets the slopes on both sides of a key. Converts them to auto values or TCB parameters if the tangent mode
/// of the key requires this.
void KFCurveSetSlopes(KFCurve& curve, int index, float left, float right);

/// Calculates the weights of the tangents when a new key splits the segment between two keys, so that the
/// curve keeps its shape. `fraction` is the position of the new key in the segment, from 0 to 1. `start` and
/// `end` contain the old weights at both ends of the segment, and get the new ones. `left` and `right` get
/// the weights of the new key.
void KFCurveSplitWeights(double fraction, KFCurveTangeantInfo& start, KFCurveTangeantInfo& left,
                         KFCurveTangeantInfo& right, KFCurveTangeantInfo& end);

/// Whether a key stores the left tangent of the next key as a slope. Otherwise it stores an auto value or a
/// TCB parameter in the same variable.
inline bool KFCurveStoresLeftDerivative(const KFCurveKey& key, const KFCurveKey& next)
{
    if (key.IsTCB()) return false;
    return next.IsCubic() ? (next.GetTangeantMode() & KFCURVE_TAN_USER) != 0 : key.HasUserTangeants();
}

/// Multiplies the slopes of the keys from `first` to `last` by `factor`. Ignores slopes that are stored as
/// auto values or TCB parameters.
void KFCurveScaleSlopes(KFCurve& curve, int first, int last, double factor);

/// Automatic keys store their slopes as auto values, which are relative to the adjacent keys. Up to this auto
/// value, the slope is proportional to the values of the curve: if all values are doubled, the slope doubles
/// too. Greater auto values add a term to the slope that doesn't depend on the values.
constexpr double kFCurveProportionalAuto = 500.0;

enum EKeySide { eLeftSide, eRightSide };

/// Converts the slope on one side of a key to an auto value, which is relative to the adjacent keys. The
/// `KFCURVE_Compute...` functions treat slopes below 1e-5 as 0. This function doesn't, because such slopes
/// are visible in scenes with a large unit, such as miles.
double KFCurveGetAutoOfSlope(const KFCurve& curve, int index, EKeySide side, double slope);

/// Adjusts the slopes of keys when the values or times of the keys are multiplied by a factor.
///
/// Create this object before the change. Some slopes are stored relative to the adjacent keys, so the old
/// slopes can't be calculated afterwards.
class KFCurveSlopes {
public:
    KFCurveSlopes(KFCurve& curve, int first, int last);

    /// Sets the original slopes, multiplied by `factor`. Call this function after the change.
    void Restore(double factor) const;

private:
    struct KAutoSlope {
        int mKey;
        EKeySide mSide;
        float mSlope;
    };
    /// A key with `KFCURVE_TAN_CLAMP`, and which of its sides are flat.
    struct KClampedKey {
        int mKey;
        bool mIsFlat[2];
    };

    void ReplaceClamp(const KClampedKey& before) const;

    KFCurve& mCurve;
    int mFirst, mLast;
    /// The original slopes of automatic tangents that `Restore` has to set again. Automatic tangents are
    /// stored relative to the adjacent keys, as auto values. So most of them are scaled together with the
    /// keys, but not those whose auto value exceeds `kFCurveProportionalAuto`.
    std::vector<KAutoSlope> mAutoSlopes;
    std::vector<KClampedKey> mClampedKeys;
};

/// Whether two curves have equal keys. Ignores auto values and the weights of tangents. Unlike
/// `KFCurveUtils::CompareCurve`, also ignores `KFCurve::GetValue`, which a curve with keys doesn't use.
bool KFCurveHasSameKeys(const KFCurve& a, const KFCurve& b);

/// Whether the value of a curve changes over time.
bool KFCurveIsAnimated(const KFCurve& curve);

/// Whether a curve is animated, and its extrapolation repeats or mirrors the keys.
bool KFCurveRepeats(const KFCurve& curve);

/// Copies the repetition of the keys to curves that became animated in a conversion. For example, a constant
/// angle can become animated when the rotation order changes, and then has to repeat like the other angles.
/// `before` and `after` contain the curves of the same channels, before and after the conversion.
void KFCurveShareRepetition(const KFCurve* const* before, KFCurve* const* after, int count);

/// Returns the Bezier parameter, from 0 to 1, at which a segment with weighted tangents reaches a fraction of
/// its duration.
ZEMSDK_API double KFCurveFindParameter(float fraction, float rightWeight, float nextLeftWeight);

/// A list of callbacks, each with an object that is passed to it.
///
/// Callbacks can change the list while they run. A callback that is removed before its turn isn't called. A
/// new callback isn't called until the next event. A callback can even destroy the owner of the list, and the
/// list with it.
template <typename Owner, typename Event>
class KFCallbackList {
public:
    using Function = void (*)(Owner*, Event*, void*);

    enum EOrder { eFirstToLast, eLastToFirst };

    KFCallbackList() = default;
    KFCallbackList(const KFCallbackList&) = delete;
    KFCallbackList& operator=(const KFCallbackList&) = delete;
    ~KFCallbackList()
    {
        for (Entry& entry : mState->mEntries) entry.mFunction = nullptr;
    }

    /// Returns a pointer that expires when the list is destroyed.
    std::weak_ptr<const void> GetLife() const { return mState; }

    void Add(Function function, void* object) { mState->mEntries.push_back({function, object}); }

    /// Removes a callback. If the same function and object were added several times, removes the last entry.
    /// Returns false if there is no such callback.
    bool Remove(Function function, void* object)
    {
        std::vector<Entry>& entries = mState->mEntries;
        for (size_t i = entries.size(); i-- > 0;) {
            if (entries[i].mFunction != function || entries[i].mObject != object) continue;
            if (mState->mCalls > 0) {
                entries[i].mFunction = nullptr;
            } else {
                entries.erase(entries.begin() + std::ptrdiff_t(i));
            }
            return true;
        }
        return false;
    }

    /// Whether the list is empty and none of its callbacks is running.
    bool IsIdle() const { return mState->mEntries.empty() && mState->mCalls == 0; }

    void Call(EOrder order, Owner* owner, Event& event)
    {
        const CallScope scope{mState};
        const size_t count = scope.mState->mEntries.size();
        for (size_t i = 0; i < count; ++i) {
            const Entry entry = scope.mState->mEntries[order == eFirstToLast ? i : count - 1 - i];
            if (entry.mFunction) entry.mFunction(owner, &event, entry.mObject);
        }
    }

private:
    struct Entry {
        Function mFunction;
        void* mObject;
    };

    struct State {
        std::vector<Entry> mEntries;
        int mCalls = 0;
    };

    struct CallScope {
        explicit CallScope(std::shared_ptr<State> state) : mState(std::move(state)) { ++mState->mCalls; }
        ~CallScope()
        {
            if (--mState->mCalls > 0) return;
            auto& entries = mState->mEntries;
            for (size_t i = entries.size(); i-- > 0;) {
                if (!entries[i].mFunction) entries.erase(entries.begin() + std::ptrdiff_t(i));
            }
        }
        const std::shared_ptr<State> mState;
    };

    const std::shared_ptr<State> mState = std::make_shared<State>();
};

struct KFCurveCallbacks : KFCallbackList<KFCurve, KFCurveEvent> {};

}  // namespace zemsdk_vq_infra
