#pragma once

#include <cstdint>
#include <future>
#include <string>

/// A server on this machine, which closes each connection at once.
class LocalServer {
public:
    LocalServer();
    ~LocalServer() { Stop(); }
    LocalServer(const LocalServer&) = delete;
    LocalServer& operator=(const LocalServer&) = delete;

    /// Returns the address of a document on the server, or an empty string if the server can't be started.
    const std::string& Url() const { return mUrl; }

    /// Stops the server, and returns how many connections it had.
    int Stop();

private:
    std::string mUrl;
    intptr_t mSocket;
    std::future<int> mConnections;
};
