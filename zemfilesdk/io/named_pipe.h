#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A connection between two processes of the same user, through which both can send bytes. The processes find
/// each other by the name of the pipe.
///
/// Use each object in only one thread. If the other process closes the connection, you can still read the
/// bytes that it has sent. After that, `IsValid` returns false as soon as an operation has failed.
class ZEMSDK_API KZemNamedPipe {
public:
    enum CommMode : int32_t {
        /// `Open` waits up to 30 seconds for a client. Several servers can wait with the same name, and each
        /// gets one client.
        eServer = 0,
        /// `Open` fails immediately if no server is waiting.
        eClient = 1,
    };

    /// A time-out that never expires. Other time-outs are in milliseconds.
    static constexpr int kWaitForever = -1;

    KZemNamedPipe();
    KZemNamedPipe(const char* name, CommMode mode);
    ~KZemNamedPipe();
    KZemNamedPipe(const KZemNamedPipe&) = delete;
    KZemNamedPipe& operator=(const KZemNamedPipe&) = delete;

    /// Closes the current connection and opens a new one. If the name is empty, returns false and keeps the
    /// current connection.
    bool Open(const char* name, CommMode mode);
    /// Closes the connection and discards received bytes that haven't been read.
    void Close();

    bool IsValid() const;
    /// Whether the other process is still connected, or has sent bytes that haven't been read.
    bool IsConnected() const;
    /// Waits until there are bytes to read. Returns false if no bytes arrive before the time-out, or if the
    /// connection is closed.
    bool IsDataAvailable(int timeOut);

    // Reading and writing. The functions wait until `size` bytes are transferred. They return the number of
    // transferred bytes, which is smaller than `size` if the connection is closed.

    int Read(void* buffer, int size);
    /// While the function waits, it stores incoming bytes for `Read`. So both processes can write at the same
    /// time.
    int Write(const void* buffer, int size);

private:
    struct KPrivate;

    std::unique_ptr<KPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
