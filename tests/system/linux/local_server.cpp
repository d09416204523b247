/*
 * Counts connections to a loopback port in an asynchronous task, until `Stop` wakes the task and
 * collects the count.
 */
#include "tests/system/local_server.h"

#include <utility>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

LocalServer::LocalServer() : mSocket(socket(AF_INET, SOCK_STREAM, 0))
{
    const int server = int(mSocket);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    // After a failure, there is no URL and no task, so `Stop` only closes the socket.
    if (bind(server, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(server, 8) != 0) return;
    getsockname(server, reinterpret_cast<sockaddr*>(&address), &size);
    mUrl = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/x";
    mConnections = std::async(std::launch::async, [server] {
        int count = 0;
        for (int client = 0; (client = accept(server, nullptr, nullptr)) >= 0; close(client)) ++count;
        return count;
    });
}

int LocalServer::Stop()
{
    int count = 0;
    if (mConnections.valid()) {
        // Ends the last call of `accept`.
        shutdown(int(mSocket), SHUT_RDWR);
        count = mConnections.get();
    }
    // The value -1 prevents closing twice, because the destructor calls `Stop` again. That second
    // call returns 0.
    if (mSocket >= 0) close(int(std::exchange(mSocket, -1)));
    return count;
}
