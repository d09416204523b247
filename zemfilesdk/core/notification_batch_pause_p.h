#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemNotificationBatch;

/// Within a `KZemNotificationBatch`, code of a host runs inside of one of these: what it changes itself,
/// listeners hear of at once, and may answer before the code goes on.
class ZEMSDK_API KZemNotificationBatchPause {
public:
    explicit KZemNotificationBatchPause(bool isOn = true);
    KZemNotificationBatchPause(const KZemNotificationBatchPause&) = delete;
    KZemNotificationBatchPause& operator=(const KZemNotificationBatchPause&) = delete;
    ~KZemNotificationBatchPause();

private:
    KZemNotificationBatch* mBatch;
};

}  // namespace zemsdk_vq_infra
