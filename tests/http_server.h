#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <thread>

#ifdef _WIN32
#include <winsock2.h>
#include <ws2tcpip.h>
// The tests use functions of the library with these names.
#undef DeleteFile
#undef GetMessage
#else
#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>
#endif

/// An HTTP server on this machine that sends a fixed response for each path, and then closes the connection.
class HttpServer {
public:
    /// `responses` contains complete responses with their headers, by path.
    explicit HttpServer(std::map<std::string, std::string> responses) : mResponses(std::move(responses))
    {
#ifdef _WIN32
        WSADATA unused;
        WSAStartup(MAKEWORD(2, 2), &unused);
#endif
        mSocket = socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(mSocket, reinterpret_cast<sockaddr*>(&address), size);
        listen(mSocket, 8);
        getsockname(mSocket, reinterpret_cast<sockaddr*>(&address), &size);
        mUrl = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
        mThread = std::thread([this] { Serve(); });
    }
    ~HttpServer()
    {
        // End the last call of `accept`.
#ifdef _WIN32
        closesocket(mSocket);
        mThread.join();
#else
        shutdown(mSocket, SHUT_RDWR);
        mThread.join();
        close(mSocket);
#endif
    }
    HttpServer(const HttpServer&) = delete;
    HttpServer& operator=(const HttpServer&) = delete;

    /// Returns the start of all URLs, without a separator at the end.
    const std::string& Url() const
    {
        return mUrl;
    }

    /// Returns a response that contains `body` and announces its size.
    static std::string Announce(const std::string& body)
    {
        return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) +
               "\r\n\r\n" + body;
    }

private:
#ifdef _WIN32
    using Socket = SOCKET;
    static constexpr int kSendFlags = 0;
    static void CloseSocket(Socket opened)
    {
        closesocket(opened);
    }
#else
    using Socket = int;
    static constexpr int kSendFlags = MSG_NOSIGNAL;
    static void CloseSocket(Socket opened)
    {
        close(opened);
    }
#endif

    void Serve()
    {
        constexpr auto kInvalid = static_cast<Socket>(-1);
        for (Socket client = 0; (client = accept(mSocket, nullptr, nullptr)) != kInvalid;
             CloseSocket(client)) {
            std::string request;
            char block[1000];
            while (request.find("\r\n\r\n") == std::string::npos) {
                const auto count = recv(client, block, sizeof block, 0);
                if (count <= 0) break;
                request.append(block, static_cast<size_t>(count));
            }
            const size_t start = request.find(' ') + 1;
            const std::string& response = mResponses[request.substr(start, request.find(' ', start) - start)];
            size_t sent = 0;
            while (sent < response.size()) {
                const auto count = send(client, response.data() + sent, response.size() - sent, kSendFlags);
                if (count <= 0) break;
                sent += static_cast<size_t>(count);
            }
        }
    }

    std::map<std::string, std::string> mResponses;
    Socket mSocket;
    std::string mUrl;
    std::thread mThread;
};
