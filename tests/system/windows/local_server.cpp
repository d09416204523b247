/*
 * Counts connections to a loopback port in an asynchronous task, until `Stop` closes the listening
 * socket and collects the count.
 */
#include "tests/system/local_server.h"

#include <utility>

#include <winsock2.h>

LocalServer::LocalServer()
{
    WSADATA unused;
    // Winsock must be started before a process can create sockets.
    WSAStartup(MAKEWORD(2, 2), &unused);
    const SOCKET server = socket(AF_INET, SOCK_STREAM, 0);
    mSocket = intptr_t(server);
    sockaddr_in address{};
    // The port stays 0, so the system picks a free one.
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    int size = sizeof address;
    if (bind(server, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(server, 8) != 0) return;
    getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
    mUrl = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/x";
    mConnections = std::async(std::launch::async, [server] {
        int count = 0;
        for (SOCKET client = 0; (client = accept(server, nullptr, nullptr)) != INVALID_SOCKET;
             closesocket(client))
            ++count;
        return count;
    });
}

int LocalServer::Stop()
{
    // The destructor calls `Stop` again after an explicit call, which must neither close the
    // socket twice nor wait.
    if (mSocket == -1) return 0;
    // Ends the last call of `accept`.
    closesocket(SOCKET(std::exchange(mSocket, -1)));
    return mConnections.valid() ? mConnections.get() : 0;
}
