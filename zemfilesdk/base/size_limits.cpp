#include "zemfilesdk/base/size_limits_p.h"

namespace zemsdk_vq_infra {

KZemSizeLimits gZemSizeLimits;

}  // namespace zemsdk_vq_infra
