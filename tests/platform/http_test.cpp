#include "zemfilesdk/platform/http.h"

#include "tests/system/http_server.h"

using namespace zemsdk_vq_infra::platform;

TEST(Http, HttpGetFollowsRedirectsAndReportsFailedTransfers)
{
    const std::string big(3'000'000, 'b');
    const std::string ok = "HTTP/1.1 200 OK\r\nConnection: close\r\n";
    const std::string page = "HTTP/1.1 404 Not Found\r\nConnection: close\r\nContent-Length: 4\r\n\r\ngone";
    const std::string moved = "HTTP/1.1 302 Found\r\nConnection: close\r\nContent-Length: 3\r\nLocation: ";
    const HttpServer server({
        {"/big", HttpServer::Announce(big)},
        // Without a Content-Length, the body is truncated after 1 MiB.
        {"/unannounced", ok + "\r\n" + big},
        {"/missing", page},  // Error pages count as success.
        {"/moved", moved + "/big\r\n\r\nold"},
        // Only redirects to HTTP and HTTPS are followed.
        {"/to-file", moved + "file:///etc/hostname\r\n\r\nold"},
        // The connection ends before the body is complete.
        {"/dropped", ok + "Content-Length: 100\r\n\r\nhalf"},
        // One byte more than the maximum of 64 MiB.
        {"/huge", ok + "Content-Length: 67108865\r\n\r\nstart"},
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
