#pragma once

#include "zemfilesdk/core/plug.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Tells whether an object is still there. Whoever changes a property tells listeners, and any of them may
/// destroy the object: ask before you go on with it. Where several changes follow each other,
/// `KZemNotificationBatch` is simpler.
///
/// A local variable, so that it costs next to nothing. Those of a thread end in the reverse order of their
/// making.
class ZEMSDK_API KZemObjectWatch {
public:
    explicit KZemObjectWatch(const KZemPlug& object);
    KZemObjectWatch(const KZemObjectWatch&) = delete;
    KZemObjectWatch& operator=(const KZemObjectWatch&) = delete;
    ~KZemObjectWatch();

    bool IsAlive() const { return mObject != nullptr; }

private:
    friend class KZemPlug;

    static void TrackDestroyed(const KZemPlug& object);

    const KZemPlug* mObject;
    KZemObjectWatch* mOuter;
};

}  // namespace zemsdk_vq_infra
