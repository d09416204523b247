// A host with a libcurl of its own. This program is separate from test_platform, because the library chooses
// a libcurl at the first download.

#include <cstdarg>

#include <curl/curl.h>

#include "tests/formats/failing_allocation.h"
#include "zemfilesdk/platform/http.h"

using namespace zemsdk_vq_infra::platform;

namespace {

curl_write_callback gReceive = nullptr;
void* gTarget = nullptr;
char gTransfer = 0;
/// Whether the first memory allocation fails when the library receives the body.
bool gIsMemoryFull = false;

}  // namespace

extern "C" {

ZEMSDK_API CURLcode curl_global_init(long)
{
    return CURLE_OK;
}
ZEMSDK_API CURL* curl_easy_init()
{
    return &gTransfer;
}
ZEMSDK_API void curl_easy_cleanup(CURL*) {}
ZEMSDK_API CURLcode curl_easy_getinfo(CURL*, CURLINFO, ...)
{
    return CURLE_OK;
}

ZEMSDK_API CURLcode curl_easy_setopt(CURL*, CURLoption option, ...)
{
    va_list arguments;
    va_start(arguments, option);
    if (option == CURLOPT_WRITEFUNCTION) gReceive = va_arg(arguments, curl_write_callback);
    if (option == CURLOPT_WRITEDATA) gTarget = va_arg(arguments, void*);
    va_end(arguments);
    return CURLE_OK;
}

ZEMSDK_API CURLcode curl_easy_perform(CURL* transfer)
{
    char body[] = "This page comes from the libcurl of the host.";
    const size_t size = sizeof body - 1;
    FailingAllocation::count = 0;
    FailingAllocation::index = gIsMemoryFull ? 1 : 0;
    const size_t received = gReceive(body, 1, size, gTarget);
    FailingAllocation::index = 0;
    return transfer == &gTransfer && received == size ? CURLE_OK : CURLE_WRITE_ERROR;
}

}  // extern "C"

TEST(Http, HttpGetUsesTheLibcurlOfTheHost)
{
    std::string body;
    EXPECT_TRUE(HttpGet("http://127.0.0.1:1/", "agent", body));
    EXPECT_EQ(body, "This page comes from the libcurl of the host.");
}

TEST(Http, HttpGetFailsIfThereIsNoMemoryForTheBody)
{
    std::string body;
    gIsMemoryFull = true;
    // An exception must not pass through libcurl.
    EXPECT_FALSE(HttpGet("http://127.0.0.1:1/", "agent", body));
    gIsMemoryFull = false;
    EXPECT_EQ(body, "");
}
