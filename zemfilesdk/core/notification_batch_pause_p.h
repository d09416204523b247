#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNotificationBatch;

/// Interrupts the current `KZemNotificationBatch` while this object exists.
///
/// Create a `KZemNotificationBatchPause` before you call code of a host. Listeners are then notified
/// immediately of the changes that this code makes, as the host expects.
class ZEMSDK_API KZemNotificationBatchPause {
public:
    /// If `isOn` is false, the pause has no effect.
    explicit KZemNotificationBatchPause(bool isOn = true);
    KZemNotificationBatchPause(const KZemNotificationBatchPause&) = delete;
    KZemNotificationBatchPause& operator=(const KZemNotificationBatchPause&) = delete;
    ~KZemNotificationBatchPause();

private:
    KZemNotificationBatch* mBatch;
};

}  // namespace zemsdk_vq_infra
