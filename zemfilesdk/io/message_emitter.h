#pragma once

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemMessage;

/// Receives the messages of the emitters to which it was added. Remove it from them before it goes.
class ZEMSDK_API KZemMessageListener {
public:
    virtual ~KZemMessageListener();

    /// The message stays the emitter's, and ends after the call.
    virtual void ReceiveLogMessage(KZemMessage* message) = 0;

    /// Writes the local time as "2005-01-31 23:59:59", which takes 20 bytes, and returns the buffer.
    static char* GetTimeStamp(char* buffer, int size);
};

/// Hands messages to its listeners, in the order in which they were added. It doesn't own them.
class ZEMSDK_API KZemMessageEmitter {
public:
    KZemMessageEmitter();
    virtual ~KZemMessageEmitter();

    /// A listener that is added twice receives twice.
    virtual void AddListener(KZemMessageListener* listener);
    /// Undoes one `AddListener`; also while a message is being delivered.
    virtual void RemoveListener(KZemMessageListener* listener);
    virtual int GetListenerCount() const;
    /// Null out of range.
    virtual KZemMessageListener* GetListener(int index) const;

    /// Delivers the message and destroys it.
    virtual void LogMessage(KZemMessage* message);

protected:
    virtual void DispatchLogMessage(KZemMessage* message);

private:
    KArrayTemplate<KZemMessageListener*> mListeners;
};

}  // namespace zemsdk_vq_infra
