#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <thread>

#include "tests/system/environment.h"

/// An HTTP server on this machine that sends a fixed response for each path, and then closes the connection.
class HttpServer {
public:
    /// `responses` contains complete responses with their headers, by path. For other paths, the server
    /// closes the connection without a response.
    explicit HttpServer(std::map<std::string, std::string> responses = {});
    ~HttpServer();
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    /// Returns the start of all URLs, without a separator at the end.
    const std::string& Url() const { return mUrl; }

    /// Returns how many connections the server has accepted.
    int CountConnections() const { return mConnectionCount; }

    /// Returns a response that contains `body` and announces its size.
    static std::string Announce(const std::string& body);

private:
    void Serve();

    /// Lets libcurl connect to the server directly.
    const EnvironmentVariable mNoProxy{"no_proxy", "*"};
    std::map<std::string, std::string> mResponses;
    intptr_t mSocket;
    std::string mUrl;
    std::atomic<int> mConnectionCount{0};
    std::thread mThread;
};
