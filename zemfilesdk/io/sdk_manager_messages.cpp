// The manager's message emitter.

#include <vector>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/message.h"
#include "zemfilesdk/io/message_emitter.h"
#include "zemfilesdk/io/user_notification.h"

namespace zemsdk_vq_infra {

static const KZemStartUpStep gEmitterStep(
    KZemStartUpStep::eMessageEmitter, [](KZemSdkManager&) -> void* { return new KZemMessageEmitter; },
    [](KZemSdkManager&, void* emitter) { delete static_cast<KZemMessageEmitter*>(emitter); });

bool KZemSdkManager::SetMessageEmitter(KZemMessageEmitter* emitter)
{
    void*& service = mPrivate->mServices[KZemStartUpStep::eMessageEmitter];
    auto* old = static_cast<KZemMessageEmitter*>(service);
    if (old && old == emitter) return true;

    std::vector<KZemMessageListener*> listeners;
    for (int i = 0; old && i < old->GetListenerCount(); ++i) listeners.push_back(old->GetListener(i));
    if (!emitter) emitter = new KZemMessageEmitter;
    service = emitter;
    delete old;

    for (KZemMessageListener* listener : listeners) emitter->AddListener(listener);
    if (KZemUserNotification* notification = GetUserNotification())
        notification->SetLogMessageEmitter(emitter);
    return true;
}

void KZemObject::EmitMessage(KZemMessage* message) const
{
    if (KZemSdkManager* manager = GetZemSdkManager()) {
        manager->GetMessageEmitter().LogMessage(message);
    } else if (message) {
        message->Destroy();
    }
}

}  // namespace zemsdk_vq_infra
