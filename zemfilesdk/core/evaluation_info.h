#pragma once

#include "zemfilesdk/base/time.h"

namespace zemsdk_vq_infra {

/// What an evaluated read of a property is for.
struct KZemEvaluationInfo {
    /// `Destroy` frees what `Create` has made, and nothing else.
    static KZemEvaluationInfo* Create() { return new KZemEvaluationInfo{KTime(0)}; }
    void Destroy() { delete this; }

    KTime GetTime() const { return mTime; }
    void SetTime(KTime time) { mTime = time; }

    /// Counts the host's evaluations; the library doesn't read it.
    int GetEvaluationId() const { return mEvaluationId; }
    void UpdateEvaluationId() { mEvaluationId = static_cast<int>(static_cast<unsigned>(mEvaluationId) + 1); }

    KTime mTime;
    int mEvaluationId = 0;
};

}  // namespace zemsdk_vq_infra
