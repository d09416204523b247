#pragma once

namespace zemsdk_vq_infra {

/// While one lives, the current takes of objects don't follow their properties: what is set is a copy, whose
/// takes are copied too.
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
