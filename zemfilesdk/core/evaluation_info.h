#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

/// What an evaluated read of a property is for.
struct KZemEvaluationInfo {
    KTime mTime;
    int mEvaluationId = 0;
};

}  // namespace zemsdk_vq_infra
