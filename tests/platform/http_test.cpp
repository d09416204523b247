#include "zemfilesdk/platform/http.h"

#include <cstdlib>
#include <thread>

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

using namespace zemsdk_vq_infra::platform;

namespace {

/// An HTTP server that sends a fixed response for each path, and then closes the connection.
class Server {
public:
    explicit Server(std::map<std::string, std::string> answers) : mAnswers(std::move(answers))
    {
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
    ~Server()
    {
        shutdown(mSocket, SHUT_RDWR);
        mThread.join();
        close(mSocket);
    }

    const std::string& Url() const { return mUrl; }

private:
    void Serve()
    {
        for (int client = 0; (client = accept(mSocket, nullptr, nullptr)) >= 0; close(client)) {
            std::string request;
            char block[1000];
            while (request.find("\r\n\r\n") == std::string::npos) {
                const ssize_t count = read(client, block, sizeof block);
                if (count <= 0) break;
                request.append(block, static_cast<size_t>(count));
            }
            const size_t start = request.find(' ') + 1;
            const std::string& answer = mAnswers[request.substr(start, request.find(' ', start) - start)];
            size_t sent = 0;
            while (sent < answer.size()) {
                const ssize_t count = send(client, answer.data() + sent, answer.size() - sent, MSG_NOSIGNAL);
                if (count <= 0) break;
                sent += static_cast<size_t>(count);
            }
        }
    }

    std::map<std::string, std::string> mAnswers;
    int mSocket = -1;
    std::string mUrl;
    std::thread mThread;
};

constexpr char kOk[] = "HTTP/1.1 200 OK\r\nConnection: close\r\n";

std::string WithLength(const std::string& body)
{
    return kOk + ("Content-Length: " + std::to_string(body.size()) + "\r\n\r\n") + body;
}

}  // namespace

TEST(Http, HttpGetFollowsRedirectsAndReportsFailedTransfers)
{
    setenv("no_proxy", "*", 1);  // Connect to the test server directly.
    const std::string big(3'000'000, 'b');
    const std::string page = "HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 4\r\n\r\ngone";
    const std::string moved = "HTTP/1.1 302 Found\r\nConnection: close\r\nContent-Length: 3\r\nLocation: ";
    const Server server({
        {"/big", WithLength(big)},
        // Without a Content-Length, the body is truncated after 1 MiB.
        {"/unannounced", std::string(kOk) + "\r\n" + big},
        {"/missing", page},  // Error pages count as success.
        {"/moved", moved + "/big\r\n\r\nold"},
        // Only redirects to HTTP and HTTPS are followed.
        {"/to-file", moved + "file:///etc/hostname\r\n\r\nold"},
        // The connection ends before the body is complete.
        {"/dropped", std::string(kOk) + "Content-Length: 100\r\n\r\nhalf"},
        // One byte more than the maximum of 64 MiB.
        {"/huge", std::string(kOk) + "Content-Length: 67108865\r\n\r\nstart"},
    });
    // `arrives` is whether `HttpGet` succeeds. If it fails, it returns an empty body.
    const struct {
        const char* path;
        bool arrives;
        std::string body;
    } cases[] = {
        {"/big", true, big},        {"/unannounced", true, big.substr(0, 1'048'576)},
        {"/missing", true, "gone"}, {"/moved", true, big},
        {"/to-file", false, ""},    {"/dropped", false, ""},
        {"/huge", false, ""},
    };
    for (const auto& c : cases) {
        std::string body = "old";
        EXPECT_EQ(HttpGet(server.Url() + c.path, "agent", body), c.arrives) << c.path;
        EXPECT_TRUE(body == c.body) << c.path << " returned " << body.size() << " bytes";
    }
    // Only HTTP and HTTPS are supported.
    std::string body;
    EXPECT_FALSE(HttpGet("file:///etc/hostname", "agent", body));
    EXPECT_FALSE(HttpGet("", "agent", body));
}
