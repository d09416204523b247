#pragma once

#include <utility>

#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

/// While an object of this class exists, listeners aren't notified of properties that the thread sets. Update
/// ids still grow. Use it for values that follow from others, where a notification would look like an edit.
class KZemNotificationMute {
public:
    KZemNotificationMute() : mWasMuted(std::exchange(KZemThreadState::Get().mIsMuted, true)) {}
    KZemNotificationMute(const KZemNotificationMute&) = delete;
    KZemNotificationMute& operator=(const KZemNotificationMute&) = delete;
    ~KZemNotificationMute() { KZemThreadState::Get().mIsMuted = mWasMuted; }

private:
    const bool mWasMuted;
};

}  // namespace zemsdk_vq_infra
