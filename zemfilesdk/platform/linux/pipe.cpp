#include "zemfilesdk/platform/pipe.h"

#include <atomic>
#include <cerrno>
#include <cstdlib>

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "zemfilesdk/platform/deadline_p.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/linux/anchored_path_p.h"
#include "zemfilesdk/platform/pipe_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

constexpr size_t kMaxPath = sizeof sockaddr_un::sun_path - 1;
/// The length of the longest suffix ".PID.N" of a socket's name. `GetStem` reserves this length even for
/// shorter suffixes, so that client and server agree on whether the name of a pipe is too long.
constexpr size_t kMaxSuffix = sizeof ".4194304.4294967295" - 1;
constexpr int kSocketFlags = SOCK_NONBLOCK | SOCK_CLOEXEC;

bool Poll(int socket, short events, const Deadline& deadline)
{
    pollfd request{socket, events, 0};
    for (;;) {
        const int count = poll(&request, 1, deadline.GetRest());
        if (count >= 0 || errno != EINTR) return count > 0;
    }
}

bool MayTryAgain()
{
    return errno == EAGAIN || errno == EINTR;
}

std::string GetPipeFolder()
{
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    const std::string folder = runtime && runtime[0] == '/' ? GetPrivateFolder(runtime) : std::string();
    return folder.empty() ? GetPrivateFolder() : folder;
}

/// Returns the name of a pipe as it appears in the file names of its sockets: with escaped characters, or as
/// a hash if the name is too long.
std::string GetStem(const std::string& folder, const std::string& name)
{
    std::string stem;
    for (const char c : name) {
        const char* escape = c == '/' ? "%2F" : c == '\\' ? "%5C" : c == '%' ? "%25" : nullptr;
        stem += escape ? escape : std::string(1, c);
    }
    return folder.size() + stem.size() + kMaxSuffix <= kMaxPath ? stem : GetShortPipeName(name);
}

/// Whether the file `entry` is a socket of the pipe for which `GetStem` returns `stem`. The file name must
/// consist of `stem` and two numbers. For example, "log.1.77.0" belongs to the pipe "log.1", and not to
/// "log".
bool IsServerOf(std::string_view entry, std::string_view stem)
{
    for (int number = 0; number < 2; ++number) {
        const size_t point = entry.find_last_not_of("0123456789");
        if (point == entry.npos || entry[point] != '.' || point + 1 == entry.size()) return false;
        entry = entry.substr(0, point);
    }
    return entry == stem;
}

/// Creates a socket and attaches it to a path. `attach` is `bind` or `connect`. Returns -1 on failure, with
/// the reason in `errno`.
int OpenSocketAt(const std::string& path, int (*attach)(int, const sockaddr*, socklen_t))
{
    if (path.size() > kMaxPath) {
        errno = ENAMETOOLONG;
        return -1;
    }
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, kMaxPath);
    const int opened = socket(AF_UNIX, SOCK_STREAM | kSocketFlags, 0);
    if (opened < 0 || attach(opened, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
        return opened;
    const int reason = errno;
    close(opened);
    errno = reason;
    return -1;
}

/// Creates a socket like `OpenSocketAt`, but supports folders with long paths. The address of a socket is
/// limited to some 100 bytes. If the path is longer, the function opens the folder and uses its short path in
/// `/proc/self/fd`.
int OpenSocket(const std::string& folder, const std::string& entry,
               int (*attach)(int, const sockaddr*, socklen_t))
{
    if (folder.size() + entry.size() <= kMaxPath) return OpenSocketAt(folder + entry, attach);
    const Descriptor openFolder(open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    if (!openFolder.IsOpen()) return -1;
    return OpenSocketAt("/proc/self/fd/" + std::to_string(openFolder.Get()) + '/' + entry, attach);
}

/// Creates a socket with a new name in `folder`, and listens for clients. Sets `path` to the path of the
/// socket. Returns the socket, or -1 on failure.
int Listen(const std::string& folder, const std::string& stem, std::string& path)
{
    static std::atomic<uint32_t> serverCount{0};
    for (;;) {
        const std::string numbers = '.' + std::to_string(getpid()) + '.' + std::to_string(serverCount++);
        path = folder + stem + numbers;
        // Clients delete sockets that don't listen. So create the socket under a name that no client looks
        // for, and rename it as soon as it listens.
        const std::string draft = folder + '%' + numbers;
        Descriptor listener(OpenSocket(folder, '%' + numbers, bind));
        if (!listener.IsOpen() && errno == EADDRINUSE) continue;
        if (!listener.IsOpen()) return -1;
        // A backlog of 0 leaves room for a single client. The next client then tries another server.
        if (listen(listener.Get(), 0) == 0 && RenameFile(draft, path)) return listener.Release();
        const bool isTaken = errno == EEXIST;
        unlink(draft.c_str());
        if (!isTaken) return -1;
    }
}

void RemoveSocket(const std::string& path)
{
    struct stat status {};
    if (lstat(path.c_str(), &status) == 0 && S_ISSOCK(status.st_mode)) unlink(path.c_str());
}

}  // namespace

struct Pipe::State {
    ~State() { Close(); }

    bool KeepIfSameUser(int opened)
    {
        socket = opened;
        ucred peer{};
        socklen_t size = sizeof peer;
        if (getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != geteuid()) Close();
        return socket >= 0;
    }

    void Close()
    {
        if (socket >= 0) close(socket);
        socket = -1;
    }

    int socket = -1;
};

Pipe::Pipe() : mState(std::make_unique<State>()) {}

Pipe::~Pipe() = default;

bool Pipe::Serve(const std::string& name, int timeOut)
{
    Close();
    const std::string folder = GetPipeFolder();
    if (folder.empty()) return false;
    const Deadline deadline(timeOut);
    do {
        std::string path;
        const int listener = Listen(folder, GetStem(folder, name), path);
        if (listener < 0) return false;
        Poll(listener, POLLIN, deadline);
        // Delete the path before accepting the client. `accept4` makes room for a second client, which could
        // otherwise connect, but would never be served.
        unlink(path.c_str());
        const int client = accept4(listener, nullptr, nullptr, kSocketFlags);
        close(listener);
        if (client < 0) return false;
        if (mState->KeepIfSameUser(client)) return true;
    } while (deadline.GetRest() != 0);
    return false;
}

bool Pipe::Connect(const std::string& name)
{
    Close();
    const std::string folder = GetPipeFolder();
    std::vector<FolderEntry> entries;
    if (folder.empty() || !ListFolder(folder, "*", entries)) return false;
    const std::string stem = GetStem(folder, name);
    for (const FolderEntry& entry : entries) {
        if (!IsServerOf(entry.name, stem)) continue;
        const int server = OpenSocket(folder, entry.name, connect);
        if (server < 0 && errno == ECONNREFUSED) RemoveSocket(folder + entry.name);
        if (server >= 0 && mState->KeepIfSameUser(server)) return true;
    }
    return false;
}

void Pipe::Close()
{
    mState->Close();
}

bool Pipe::IsOpen() const
{
    return mState->socket >= 0;
}

bool Pipe::IsConnected() const
{
    if (!IsOpen()) return false;
    char byte;
    const ssize_t count = recv(mState->socket, &byte, 1, MSG_PEEK);
    return count > 0 || (count < 0 && MayTryAgain());
}

bool Pipe::Wait(bool orSend, int timeOut) const
{
    return IsOpen() && Poll(mState->socket, orSend ? POLLIN | POLLOUT : POLLIN, Deadline(timeOut));
}

ptrdiff_t Pipe::Receive(void* buffer, size_t size)
{
    if (size == 0) return 0;
    const ssize_t count = recv(mState->socket, buffer, size, 0);
    if (count > 0) return count;
    return count < 0 && MayTryAgain() ? 0 : kBroken;
}

ptrdiff_t Pipe::Send(const void* buffer, size_t size)
{
    // Without MSG_NOSIGNAL, a signal would end this process if the other process has closed the connection.
    const ssize_t count = send(mState->socket, buffer, size, MSG_NOSIGNAL);
    if (count >= 0) return count;
    return MayTryAgain() ? 0 : kBroken;
}

}  // namespace zemsdk_vq_infra::platform
