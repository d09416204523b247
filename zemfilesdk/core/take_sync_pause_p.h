#pragma once

namespace zemsdk_vq_infra {

/// Prevents changed properties from changing the current take. While a `KZemTakeSyncPause` exists in a
/// thread, setting a property updates only the animation in the take "Default". Use it while you copy the
/// properties of an object, because its takes are copied separately.
class KZemTakeSyncPause {
public:
    KZemTakeSyncPause() { ++sCount; }
    KZemTakeSyncPause(const KZemTakeSyncPause&) = delete;
    KZemTakeSyncPause& operator=(const KZemTakeSyncPause&) = delete;
    ~KZemTakeSyncPause() { --sCount; }

    static bool IsActive() { return sCount > 0; }

private:
    static inline thread_local int sCount = 0;
};

}  // namespace zemsdk_vq_infra
