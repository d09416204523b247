// A host that replaces a single function of libcurl, as tools that trace downloads do. This program is
// separate from test_platform, because the library chooses a libcurl at the first download.

#include <dlfcn.h>

#include "tests/system/http_server.h"
#include "zemfilesdk/platform/http.h"

using namespace zemsdk_vq_infra::platform;

extern "C" ZEMSDK_API void* curl_easy_init()
{
    void* library = dlopen("libcurl.so.4", RTLD_NOW);
    return reinterpret_cast<void* (*)()>(dlsym(library, "curl_easy_init"))();
}

TEST(Http, HttpGetWorksIfTheHostContainsOnlyOneFunctionOfLibcurl)
{
    const HttpServer server({{"/page", HttpServer::Announce("text")}});
    std::string body;
    EXPECT_TRUE(HttpGet(server.Url() + "/page", "agent", body));
    EXPECT_EQ(body, "text");
}
