#pragma once

namespace zemsdk_vq_infra {

/// While a `KZemTakeSyncPause` exists in a thread, setting a property changes the object's channels in the
/// take "Default", but not in the current take. Use it while you copy objects, because their takes are copied
/// separately.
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
