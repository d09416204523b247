#include "zemfilesdk/io/message_emitter.h"

#include <cstdio>
#include <memory>

#include "zemfilesdk/io/message.h"
#include "zemfilesdk/platform/clock.h"

namespace zemsdk_vq_infra {

KZemMessageListener::~KZemMessageListener() = default;

char* KZemMessageListener::GetTimeStamp(char* buffer, int size)
{
    if (!buffer || size < 1) return buffer;
    const platform::LocalTime now = platform::GetLocalTime();
    std::snprintf(buffer, static_cast<size_t>(size), "%04d-%02d-%02d %02d:%02d:%02d", now.year, now.month,
                  now.day, now.hour, now.minute, now.second);
    return buffer;
}

KZemMessageEmitter::KZemMessageEmitter() = default;

KZemMessageEmitter::~KZemMessageEmitter() = default;

void KZemMessageEmitter::AddListener(KZemMessageListener* listener)
{
    mListeners.Add(listener);
}

void KZemMessageEmitter::RemoveListener(KZemMessageListener* listener)
{
    mListeners.RemoveIt(listener);
}

int KZemMessageEmitter::GetListenerCount() const
{
    return mListeners.GetCount();
}

KZemMessageListener* KZemMessageEmitter::GetListener(int index) const
{
    return index >= 0 && index < mListeners.GetCount() ? mListeners[index] : nullptr;
}

void KZemMessageEmitter::LogMessage(KZemMessage* message)
{
    const auto destroy = [](KZemMessage* delivered) { delivered->Destroy(); };
    const std::unique_ptr<KZemMessage, decltype(destroy)> owner(message, destroy);
    DispatchLogMessage(message);
}

void KZemMessageEmitter::DispatchLogMessage(KZemMessage* message)
{
    // Listeners can remove themselves or other listeners. Iterate over a copy of the list, so that no
    // listener is skipped, and don't call listeners that have been removed.
    const KArrayTemplate<KZemMessageListener*> listeners = mListeners;
    for (int i = 0; i < listeners.GetCount(); ++i) {
        if (listeners[i] && mListeners.Find(listeners[i]) >= 0) listeners[i]->ReceiveLogMessage(message);
    }
}

}  // namespace zemsdk_vq_infra
