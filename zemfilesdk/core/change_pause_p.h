#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemChangeHold;

/// Within a `KZemChangeHold`, code of a host runs inside of one of these: what it changes itself, listeners
/// hear of at once, and may answer before the code goes on.
class ZEMSDK_API KZemChangePause {
public:
    explicit KZemChangePause(bool isOn = true);
    KZemChangePause(const KZemChangePause&) = delete;
    KZemChangePause& operator=(const KZemChangePause&) = delete;
    ~KZemChangePause();

private:
    KZemChangeHold* mHold;
};

}  // namespace zemsdk_vq_infra
