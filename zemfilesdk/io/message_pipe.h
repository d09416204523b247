#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message_emitter.h"
#include "zemfilesdk/io/named_pipe.h"

namespace zemsdk_vq_infra {

class KZemMessage;
class KZemSdkManager;

// Sending messages to another process. In the pipe, each message starts with its size in bytes, a 32-bit
// integer in the byte order of the sender. After the size, the pipe contains the bytes from
// `KZemMessageSerializer::Serialize`.

/// Converts messages to bytes and back. The bytes are a binary native file. It contains the record
/// "ClassName", and a record "Property" for each value, with the name and the Base64 text of the value.
class ZEMSDK_API KZemMessageSerializer {
public:
    /// Converts a message to bytes, which the caller frees with `ZemSdkFree`. On failure, returns false and
    /// sets `buffer` to null and `size` to 0.
    static bool Serialize(const KZemMessage* message, void*& buffer, int& size);
    /// Creates a message from bytes. The caller destroys the message. Returns null if the bytes don't contain
    /// a message.
    static KZemMessage* Deserialize(const void* buffer, int size);
};

/// Writes the messages that it receives from emitters into a pipe. Doesn't own the pipe: `Close` and the
/// destructor leave the pipe open.
class ZEMSDK_API KZemPipeForwarder : public KZemMessageListener {
public:
    KZemPipeForwarder();
    explicit KZemPipeForwarder(KZemNamedPipe* pipe);
    ~KZemPipeForwarder() override;

    /// Uses `pipe` from now on, even if it isn't valid yet. Returns whether it is valid.
    bool Open(KZemNamedPipe* pipe);
    void Close();
    bool IsValid() const;

    void ReceiveLogMessage(KZemMessage* message) override;

    /// Writes a message into a pipe. Doesn't destroy the message.
    static bool WriteOneMessage(KZemNamedPipe* pipe, const KZemMessage* message);

private:
    KZemNamedPipe* mPipe = nullptr;
};

/// Reads messages from a pipe and sends them to the listeners of an SDK manager. Doesn't own the pipe:
/// `Close` and the destructor leave the pipe open.
///
/// Time-outs are in milliseconds, or `KZemNamedPipe::kWaitForever`. They apply to the first byte of a
/// message. After this byte, reading waits for the rest of the message as long as the other process is
/// connected.
class ZEMSDK_API KZemPipeRetransmitter {
public:
    KZemPipeRetransmitter();
    explicit KZemPipeRetransmitter(KZemNamedPipe* pipe);

    /// Uses `pipe` from now on, even if it isn't valid yet. Returns whether it is valid.
    bool Open(KZemNamedPipe* pipe);
    void Close();
    bool IsValid() const;

    /// Reads a message and sends it to the listeners of `KZemSdkManager::GetMessageEmitter`. Returns false if
    /// no message could be read.
    bool RetransmitPipeMessage(KZemSdkManager* manager, int timeOut);

    // Reading a single message, which the caller destroys. The functions return null if there is no message,
    // or if it is incomplete or damaged.

    static KZemMessage* ReadOneMessage(KZemNamedPipe* pipe, int timeOut);
    /// Creates a message from its bytes in `buffer`. In a pipe, the size of the message precedes these bytes.
    /// `buffer` must not contain that size.
    static KZemMessage* ReadOneMessage(const void* buffer, int size);

private:
    KZemNamedPipe* mPipe = nullptr;
};

}  // namespace zemsdk_vq_infra
