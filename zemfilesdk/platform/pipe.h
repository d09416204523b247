#pragma once

#include <cstddef>
#include <memory>
#include <string>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// One end of a connection between two processes of the same user. Both processes can send and receive bytes.
///
/// On Windows, the connection is the named pipe `\\.\pipe\NAME`.
///
/// On Linux, the connection is a Unix domain socket. A server that waits for a client creates a socket called
/// NAME.PID.N, where PID is its process id and N a counter. So several servers can wait under the same NAME.
/// The socket is in the library's private folder (`GetPrivateFolder`) in $XDG_RUNTIME_DIR or, if that isn't
/// available, in the folder for temporary files. In NAME, `/`, `\` and `%` are replaced by "%2F", "%5C" and
/// "%25".
///
/// On both systems, a NAME that isn't possible there, for example because it is too long, is replaced by its
/// hash.
///
/// Time-outs are in milliseconds. A negative time-out means to wait forever.
class ZEMSDK_API Pipe {
public:
    Pipe();
    ~Pipe();
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    /// Waits under `name` until a client connects. Returns false on failure, or if the time is up.
    bool Serve(const std::string& name, int timeOut);
    /// Connects to a server that waits under `name`. Returns false if there is none. On Linux, also deletes
    /// the sockets of servers that waited under `name` and no longer run.
    bool Connect(const std::string& name);
    void Close();

    bool IsOpen() const;
    /// Whether the other process is still connected, or has sent bytes that haven't been received yet.
    bool IsConnected() const;

    /// Waits until there are bytes to receive, or until the other process has closed the connection. If
    /// `orSend` is true, also stops waiting as soon as bytes can be sent. Returns false on failure, or if the
    /// time is up.
    bool Wait(bool orSend, int timeOut) const;

    // `Receive` and `Send` never wait. They return the number of transferred bytes, which is 0 if none can be
    // transferred now. They return `kBroken` if the other process has closed the connection, or if the
    // connection has failed. If `Send` returns 0, it might have started to transfer the bytes. So call it
    // again with the same bytes.

    static constexpr ptrdiff_t kBroken = -1;
    ptrdiff_t Receive(void* buffer, size_t size);
    ptrdiff_t Send(const void* buffer, size_t size);

private:
    struct State;

    std::unique_ptr<State> mState;
};

}  // namespace zemsdk_vq_infra::platform
