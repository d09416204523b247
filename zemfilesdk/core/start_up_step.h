// zemfilesdk/core/start_up_step.h
#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// A step of a manager's start-up that a higher layer supplies. Records are static, one in the source of the
/// layer; the manager runs those it finds at their place in its construction, and skips the others.
class ZEMSDK_API KZemStartUpStep {
public:
    enum EStep {
        /// Once for each registration of the classes.
        eLogMessagePrefixes,
        eBindingOperatorFunctions,
        /// Once for each manager; the service that `start` returns is the manager's.
        ePreviewManager,
        eIOPluginRegistry,
        /// Once while any manager lives.
        eIOSettings,
        eStepCount,
    };

    /// Returns what the manager keeps for the step, or null.
    using StartFunction = void* (*)(KZemSdkManager& manager);
    using StopFunction = void (*)(KZemSdkManager& manager, void* service);

    KZemStartUpStep(EStep step, StartFunction start, StopFunction stop);
    ~KZemStartUpStep();
    KZemStartUpStep(const KZemStartUpStep&) = delete;
    KZemStartUpStep& operator=(const KZemStartUpStep&) = delete;

    /// The record for a step, or null.
    static const KZemStartUpStep* Find(EStep step);

    void* Start(KZemSdkManager& manager) const { return mStart ? mStart(manager) : nullptr; }
    void Stop(KZemSdkManager& manager, void* service) const
    {
        if (mStop) mStop(manager, service);
    }

private:
    EStep mStep;
    StartFunction mStart;
    StopFunction mStop;
};

}  // namespace zemsdk_vq_infra
