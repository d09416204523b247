/*
 * Serves fixed responses from one background thread through a socket on the loopback interface.
 * The constructor binds the socket and listens before it starts the thread, so clients can connect
 * as soon as it returns. `Serve` handles one connection after the other, until `Stop` in the
 * destructor makes `accept` fail.
 */
#include "tests/system/http_server.h"

#include <utility>

#ifdef _WIN32
#include <winsock2.h>
#include <ws2tcpip.h>
#else
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>
#endif

namespace {

// Windows and Linux have the same functions for sockets, with these differences.

#ifdef _WIN32

using Socket = SOCKET;
constexpr int kSendFlags = 0;

Socket OpenSocket()
{
    WSADATA unused;
    WSAStartup(MAKEWORD(2, 2), &unused);
    return socket(AF_INET, SOCK_STREAM, 0);
}

void CloseSocket(Socket opened)
{
    closesocket(opened);
}

/// Ends the call of `accept` in `thread`, and closes the socket.
void Stop(Socket server, std::thread& thread)
{
    closesocket(server);
    thread.join();
}

#else

using Socket = int;
// Without this flag, sending to a client that has closed the connection would raise SIGPIPE, which
// ends the process by default.
constexpr int kSendFlags = MSG_NOSIGNAL;

Socket OpenSocket()
{
    return socket(AF_INET, SOCK_STREAM, 0);
}

void CloseSocket(Socket opened)
{
    close(opened);
}

/// Ends the call of `accept` in `thread`, and closes the socket.
void Stop(Socket server, std::thread& thread)
{
    // This wakes the thread in `accept`. The descriptor stays open until the thread has ended, so
    // that its number can't be reused too early.
    shutdown(server, SHUT_RDWR);
    thread.join();
    close(server);
}

#endif

}  // namespace

HttpServer::HttpServer(std::map<std::string, std::string> responses) : mResponses(std::move(responses))
{
    const Socket server = OpenSocket();
    mSocket = intptr_t(server);
    // The port stays 0, so the system picks a free one, which `getsockname` then returns.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(server, reinterpret_cast<sockaddr*>(&address), size);
    listen(server, 8);
    getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
    mUrl = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    mThread = std::thread([this] { Serve(); });
}

HttpServer::~HttpServer()
{
    Stop(Socket(mSocket), mThread);
}

std::string HttpServer::Announce(const std::string& body)
{
    return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
}

void HttpServer::Serve()
{
    constexpr auto kInvalid = Socket(-1);
    const Socket server = Socket(mSocket);
    for (Socket client = 0; (client = accept(server, nullptr, nullptr)) != kInvalid; CloseSocket(client)) {
        ++mConnectionCount;
        std::string request;
        char block[1000];
        while (request.find("\r\n\r\n") == std::string::npos) {
            const auto count = recv(client, block, sizeof block, 0);
            if (count <= 0) break;
            request.append(block, size_t(count));
        }
        // For `GET /a HTTP/1.1`, `start` is 4 and the path is `/a`. An unknown path adds an empty
        // response to the map, so nothing is sent.
        const size_t start = request.find(' ') + 1;
        const std::string& response = mResponses[request.substr(start, request.find(' ', start) - start)];
        // `send` may accept only a part of the data.
        for (size_t sent = 0; sent < response.size();) {
            const auto count = send(client, response.data() + sent, response.size() - sent, kSendFlags);
            if (count <= 0) break;
            sent += size_t(count);
        }
    }
}
