#pragma once

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "zemfilesdk/animation/curve.h"

namespace zemsdk_vq_infra {

/// Opens a modification bracket for a scope.
class KFCurveModification {
public:
    explicit KFCurveModification(KFCurve& curve) : mCurve(curve) { mCurve.KeyModifyBegin(); }
    ~KFCurveModification() { mCurve.KeyModifyEnd(); }
    KFCurveModification(const KFCurveModification&) = delete;
    KFCurveModification& operator=(const KFCurveModification&) = delete;

private:
    KFCurve& mCurve;
};

/// The ticks from one time to a later one. Keys may lie at both infinite times, whose difference no KTime
/// holds.
inline uint64_t KFCurveGetTicks(KTime from, KTime to)
{
    return uint64_t(to.Get()) - uint64_t(from.Get());
}

inline double KFCurveGetSeconds(KTime from, KTime to)
{
    return double(KFCurveGetTicks(from, to)) / double(KTime::kSecondTicks);
}

/// A time moved by an offset. Infinite times stay infinite, and nothing moves past them.
inline KTime KFCurveMoveTime(KTime time, KTime offset)
{
    if (time >= KFCURVE_INFINITE_TIME) return KFCURVE_INFINITE_TIME;
    if (time <= KFCURVE_MINUS_INFINITE_TIME) return KFCURVE_MINUS_INFINITE_TIME;
    int64_t sum;
    if (__builtin_add_overflow(time.Get(), offset.Get(), &sum))
        return offset.Get() > 0 ? KFCURVE_INFINITE_TIME : KFCURVE_MINUS_INFINITE_TIME;
    return sum < KFCURVE_MINUS_INFINITE_TIME.Get() ? KFCURVE_MINUS_INFINITE_TIME : KTime(sum);
}

/// Value per second from a key to the next one.
inline float KFCurveGetSlope(const KFCurve& curve, int index)
{
    return (curve.KeyGetValue(index + 1) - curve.KeyGetValue(index)) /
           float(KFCurveGetSeconds(curve.KeyGetTime(index), curve.KeyGetTime(index + 1)));
}

/// The left slope that a key has with these TCB numbers, whatever its own kind. The key must not be the
/// first.
ZEMSDK_API float KFCurveGetTCBLeftDerivative(const KFCurve& curve, int index, float tension, float continuity,
                                             float bias);

/// Gives a key back what was on its left before its neighbours changed. The right side stays, which
/// `KeySetLeftDerivativeInfo` changes on an unbroken user key. Does nothing when the key has no left side.
void KFCurveRestoreLeftSide(KFCurve& curve, int index, const KFCurveTangeantInfo& info);

/// Gives a key these slopes, whatever its kind keeps instead of them.
void KFCurveSetSlopes(KFCurve& curve, int index, float left, float right);

/// Divides the weights of a segment between the two that a new key, at a fraction of its time, makes of it.
void KFCurveSplitWeights(double fraction, KFCurveTangeantInfo& start, KFCurveTangeantInfo& left,
                         KFCurveTangeantInfo& right, KFCurveTangeantInfo& end);

/// Whether what a key stores for the left side of the next one is a derivative: it may also be an auto value
/// or a TCB number.
inline bool KFCurveStoresLeftDerivative(const KFCurveKey& key, const KFCurveKey& next)
{
    if (key.IsTCB()) return false;
    return next.IsCubic() ? (next.GetTangeantMode() & KFCURVE_TAN_USER) != 0 : key.HasUserTangeants();
}

/// Multiplies both slopes of the keys from `first` to `last`, where they are stored as derivatives.
void KFCurveScaleSlopes(KFCurve& curve, int first, int last, double factor);

/// Up to this auto value a slope lies between those to the neighbours or on their line, and follows them in
/// proportion. Beyond, something is added that doesn't.
constexpr double kFCurveProportionalAuto = 500.0;

enum EKeySide { eLeftSide, eRightSide };

/// The auto value that gives a key this slope, however small. The public conversions take the slowest for 0,
/// which are fast enough where a unit is a mile.
double KFCurveGetAutoOfSlope(const KFCurve& curve, int index, EKeySide side, double slope);

/// The slopes of keys while their values or times change by one factor.
///
/// Read before the change, since an automatic slope that a host has set is stored by what the neighbours are.
class KFCurveSlopes {
public:
    KFCurveSlopes(KFCurve& curve, int first, int last);

    /// After the change: gives the keys their slopes back, multiplied.
    void Restore(double factor) const;

private:
    struct KAutoSlope {
        int mKey;
        EKeySide mSide;
        float mSlope;
    };
    /// Which sides of a clamped key are flat.
    struct KClampedKey {
        int mKey;
        bool mIsFlat[2];
    };

    void ReplaceClamp(const KClampedKey& before) const;

    KFCurve& mCurve;
    int mFirst, mLast;
    /// Those that don't follow by themselves.
    std::vector<KAutoSlope> mAutoSlopes;
    std::vector<KClampedKey> mClampedKeys;
};

/// Whether two curves have equal keys. Unlike `KFCurveUtils::CompareCurve`, ignores `KFCurve::GetValue`,
/// which a curve with keys doesn't use.
bool KFCurveHasSameKeys(const KFCurve& a, const KFCurve& b);

/// Whether a curve shows more than one value.
bool KFCurveIsAnimated(const KFCurve& curve);

/// Whether it moves, and repeats or mirrors its keys.
bool KFCurveRepeats(const KFCurve& curve);

/// What moves only since its values were computed from other curves goes on beyond its keys as those do that
/// moved before. Both are the same channels.
void KFCurveShareRepetition(const KFCurve* const* before, KFCurve* const* after, int count);

/// The Bezier parameter, 0 to 1, at which a weighted segment reaches a fraction of its time.
ZEMSDK_API double KFCurveFindParameter(float fraction, float rightWeight, float nextLeftWeight);

/// Callbacks with their objects. A callback may register and unregister callbacks while it runs: one that is
/// gone before its turn is skipped, a new one waits for the next event. It may even destroy the owner of the
/// list, and the list with it.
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

    /// Expires with the list.
    std::weak_ptr<const void> GetLife() const { return mState; }

    void Add(Function function, void* object) { mState->mEntries.push_back({function, object}); }

    /// Removes the matching pair added last; false when there is none.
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

    /// Whether the list has no entry and nobody is walking it.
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
