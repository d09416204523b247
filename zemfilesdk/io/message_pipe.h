#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message_emitter.h"
#include "zemfilesdk/io/named_pipe.h"

namespace zemsdk_vq_infra {

class KZemMessage;
class KZemSdkManager;

// Messages on their way to another process. On the pipe each is a 32-bit length in the sender's byte order,
// followed by that many bytes of `KZemMessageSerializer`.

/// A message as a binary native file: the record "ClassName", then a record "Property" with the name and the
/// Base64 text of each value.
class ZEMSDK_API KZemMessageSerializer {
public:
    /// The caller releases the buffer with `ZemSdkFree`. Null and 0 on failure.
    static bool Serialize(const KZemMessage* message, void*& buffer, int& size);
    /// The caller destroys the message. Null when the bytes are none.
    static KZemMessage* Deserialize(const void* buffer, int size);
};

/// Writes the messages of the emitters that it listens to into a pipe, which it neither owns nor closes.
class ZEMSDK_API KZemPipeForwarder : public KZemMessageListener {
public:
    KZemPipeForwarder();
    explicit KZemPipeForwarder(KZemNamedPipe* pipe);
    ~KZemPipeForwarder() override;

    /// Keeps the pipe, valid or not, and answers `IsValid`.
    bool Open(KZemNamedPipe* pipe);
    void Close();
    bool IsValid() const;

    void ReceiveLogMessage(KZemMessage* message) override;

    /// The message stays the caller's.
    static bool WriteOneMessage(KZemNamedPipe* pipe, const KZemMessage* message);

private:
    KZemNamedPipe* mPipe = nullptr;
};

/// Hands the messages from a pipe, which it neither owns nor closes, to the listeners of this process.
///
/// A time-out, in milliseconds or `KZemNamedPipe::kWaitForever`, is for the first byte of a message; the rest
/// is waited for as long as the peer is there.
class ZEMSDK_API KZemPipeRetransmitter {
public:
    KZemPipeRetransmitter();
    explicit KZemPipeRetransmitter(KZemNamedPipe* pipe);

    /// Keeps the pipe, valid or not, and answers `IsValid`.
    bool Open(KZemNamedPipe* pipe);
    void Close();
    bool IsValid() const;

    /// Gives one message to the manager's emitter. False when none came.
    bool RetransmitPipeMessage(KZemSdkManager* manager, int timeOut);

    // The caller destroys the message. Null when none came, or one that is incomplete or damaged.

    static KZemMessage* ReadOneMessage(KZemNamedPipe* pipe, int timeOut);
    /// From the bytes that follow the length.
    static KZemMessage* ReadOneMessage(const void* buffer, int size);

private:
    KZemNamedPipe* mPipe = nullptr;
};

}  // namespace zemsdk_vq_infra
