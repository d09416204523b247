#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMessage;

/// Receives the messages of each emitter that it has been added to. Remove the listener from these emitters
/// before you destroy it.
class ZEMSDK_API KZemMessageListener {
public:
    virtual ~KZemMessageListener();

    /// Called for each message. The emitter destroys the message afterwards, so don't keep the pointer.
    virtual void ReceiveLogMessage(KZemMessage* message) = 0;

    /// Writes the local time to `buffer`, and returns `buffer`. The text has the form "2005-01-31 23:59:59",
    /// which needs 20 bytes.
    static char* GetTimeStamp(char* buffer, int size);
};

/// Sends each message to all listeners, in the order in which the listeners were added. The emitter doesn't
/// own its listeners.
class ZEMSDK_API KZemMessageEmitter {
public:
    KZemMessageEmitter();
    virtual ~KZemMessageEmitter();

    /// Adds a listener. If you add the same listener twice, it receives each message twice.
    virtual void AddListener(KZemMessageListener* listener);
    /// Undoes one call of `AddListener`. Listeners can also call this while they receive a message.
    virtual void RemoveListener(KZemMessageListener* listener);
    virtual int GetListenerCount() const;
    /// Returns null if the index is out of range.
    virtual KZemMessageListener* GetListener(int index) const;

    /// Sends the message to all listeners, then destroys it.
    virtual void LogMessage(KZemMessage* message);

protected:
    virtual void DispatchLogMessage(KZemMessage* message);

private:
    KArrayTemplate<KZemMessageListener*> mListeners;
};

}  // namespace zemsdk_vq_infra
