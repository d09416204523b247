#pragma once

#include "zemfilesdk/core/plug.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Detects that an object has been destroyed. Listeners are called when a property changes, and can destroy
/// the object. So create a watch before you change a property, and check `IsAlive` before you continue to use
/// the object. If you change several properties, `KZemNotificationBatch` is simpler.
///
/// Use a `KZemObjectWatch` only as a local variable: the watches of a thread must be destroyed in the reverse
/// order of their creation.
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
