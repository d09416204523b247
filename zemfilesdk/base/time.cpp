#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

KTimeModeObject* KTime::gsTimeObject = nullptr;
KTime::ETimeMode KTime::gsGlobalTimeMode = KTime::eRate30;
KTime::ETimeProtocol KTime::gsGlobalTimeProtocol = KTime::eProtocolFrameCount;

}  // namespace zemsdk_vq_infra
