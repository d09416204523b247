#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemSdkManager;

/// A step of a manager's life that a higher layer supplies. Records are static, one in the source of the
/// layer; the manager runs those it finds at their place, and skips the others.
class ZEMSDK_API KZemStartUpStep {
public:
    enum EStep {
        // Once for each registration of the classes.
        eLogMessagePrefixes,
        eBindingOperatorFunctions,

        // Once for each manager; the service that `start` returns is the manager's.
        ePreviewManager,
        eXRefManager,
        eIOPluginRegistry,
        /// Started when somebody first asks the manager for it.
        eMessageEmitter,
        /// The host makes it, so only `stop` is called.
        eUserNotification,

        /// The settings that all managers share, an object of the class KZemIOSettings. `start` is called for
        /// each manager; when there are none it makes and returns them, and the manager fills them. `stop`
        /// destroys them with the last manager. When the one that owns them goes before, another takes over
        /// what `find` returns.
        eIOSettings,
        eStepCount,
    };

    /// Returns what the manager keeps for the step, or null.
    using StartFunction = void* (*)(KZemSdkManager& manager);
    using StopFunction = void (*)(KZemSdkManager& manager, void* service);
    /// Returns the service that all managers share, or null.
    using FindFunction = void* (*)();

    /// While two records serve a step, the later one counts.
    KZemStartUpStep(EStep step, StartFunction start, StopFunction stop, FindFunction find = nullptr);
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
    void* FindShared() const { return mFind ? mFind() : nullptr; }

private:
    EStep mStep;
    StartFunction mStart;
    StopFunction mStop;
    FindFunction mFind;
    KZemStartUpStep* mNext;
};

}  // namespace zemsdk_vq_infra
