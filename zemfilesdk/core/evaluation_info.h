#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

/// The time at which properties are evaluated.
struct KZemEvaluationInfo {
    /// Allocates an object with the time 0. Call `Destroy` to free it. Don't call `Destroy` for objects that
    /// were created in another way.
    static KZemEvaluationInfo* Create() { return new KZemEvaluationInfo{KTime(0)}; }
    void Destroy() { delete this; }

    KTime GetTime() const { return mTime; }
    void SetTime(KTime time) { mTime = time; }

    /// Returns how often the host has called `UpdateEvaluationId`. The library doesn't use this number.
    int GetEvaluationId() const { return mEvaluationId; }
    void UpdateEvaluationId() { mEvaluationId = static_cast<int>(static_cast<unsigned>(mEvaluationId) + 1); }

    KTime mTime;
    int mEvaluationId = 0;
};

}  // namespace zemsdk_vq_infra
