#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Bytes in both directions between two processes of the same user, which find each other by a name.
///
/// One thread uses an object. When the peer has gone, what it sent can still be read; after that, the
/// operation that finds the pipe broken makes it invalid.
class ZEMSDK_API KZemNamedPipe {
public:
    enum CommMode : int32_t {
        /// Waits up to 30 seconds for a client. Several servers may wait under one name.
        eServer = 0,
        /// Fails at once when no server waits.
        eClient = 1,
    };

    /// The time-out that never ends. The others count milliseconds.
    static constexpr int kWaitForever = -1;

    KZemNamedPipe();
    KZemNamedPipe(const char* name, CommMode mode);
    ~KZemNamedPipe();
    KZemNamedPipe(const KZemNamedPipe&) = delete;
    KZemNamedPipe& operator=(const KZemNamedPipe&) = delete;

    /// Closes the connection before it, unless the name is empty.
    bool Open(const char* name, CommMode mode);
    /// Drops what has not been read.
    void Close();

    bool IsValid() const;
    /// Whether the peer is still there, or has left bytes to read.
    bool IsConnected() const;
    bool IsDataAvailable(int timeOut);

    // Both wait until all bytes have passed, and answer a smaller count when the pipe breaks.

    int Read(void* buffer, int size);
    /// Keeps what arrives meanwhile for `Read`, so that both sides may write at once.
    int Write(const void* buffer, int size);

private:
    struct KPrivate;

    std::unique_ptr<KPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
