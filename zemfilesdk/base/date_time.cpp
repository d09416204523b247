#include "zemfilesdk/base/date_time.h"

namespace zemsdk_vq_infra {

KDateTime::~KDateTime() = default;

}  // namespace zemsdk_vq_infra
