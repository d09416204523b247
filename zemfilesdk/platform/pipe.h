#pragma once

#include <cstddef>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// One end of a stream of bytes in both directions between two processes of the same user.
///
/// It is a Unix stream socket. A server waits as NAME.PID.N in the `GetPrivateFolder` of $XDG_RUNTIME_DIR, or
/// else of the temporary folder, so that several can wait under one name. '/', '\' and '%' in a name are
/// written as "%2F", "%5C" and "%25"; a name that is too long for a socket is replaced by its hash.
///
/// Time-outs count milliseconds; a negative one never ends.
class ZEMSDK_API Pipe {
public:
    Pipe() = default;
    ~Pipe() { Close(); }
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    /// Waits for one client.
    bool Serve(const std::string& name, int timeOut);
    /// Takes the first server that answers, and removes what dead ones have left.
    bool Connect(const std::string& name);
    void Close();

    bool IsOpen() const { return mSocket >= 0; }
    /// Whether the peer is still there, or has left bytes to receive.
    bool IsConnected() const;

    /// Waits until `Receive` has something to tell or, with `orSend`, until `Send` has. False when the time
    /// is up, and on failure.
    bool Wait(bool orSend, int timeOut) const;

    // Neither waits. They answer the count of bytes, which is 0 when none can be moved now, or `kBroken`.

    static constexpr ptrdiff_t kBroken = -1;
    ptrdiff_t Receive(void* buffer, size_t size);
    ptrdiff_t Send(const void* buffer, size_t size);

private:
    bool KeepIfSameUser(int socket);

    int mSocket = -1;
};

}  // namespace zemsdk_vq_infra::platform
