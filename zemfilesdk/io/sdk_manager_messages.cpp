// The message emitter and the user notification of an SDK manager.

#include <vector>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/message.h"
#include "zemfilesdk/io/message_emitter.h"
#include "zemfilesdk/io/user_notification.h"

namespace zemsdk_vq_infra {

KZemMessageEmitter& KZemSdkManager::GetMessageEmitter()
{
    std::unique_ptr<KZemMessageEmitter>& emitter = mPrivate->mMessageEmitter;
    if (!emitter) emitter = std::make_unique<KZemMessageEmitter>();
    return *emitter;
}

bool KZemSdkManager::SetMessageEmitter(KZemMessageEmitter* emitter)
{
    KZemMessageEmitter* old = mPrivate->mMessageEmitter.get();
    if (old && old == emitter) return true;

    std::vector<KZemMessageListener*> listeners;
    for (int i = 0; old && i < old->GetListenerCount(); ++i) listeners.push_back(old->GetListener(i));
    if (!emitter) emitter = new KZemMessageEmitter;
    mPrivate->mMessageEmitter.reset(emitter);

    for (KZemMessageListener* listener : listeners) emitter->AddListener(listener);
    if (KZemUserNotification* notification = GetUserNotification())
        notification->SetLogMessageEmitter(emitter);
    return true;
}

void KZemSdkManagerPrivate::DestroyUserNotification(KZemSdkManager& manager)
{
    KZemUserNotification::Destroy(&manager);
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
