#include "zemfilesdk/base/http.h"

#include <cstring>
#include <new>
#include <string>

#include "zemfilesdk/platform/http.h"

namespace zemsdk_vq_infra {

char* ZEMGet_Internet_Source_File(const char* url)
{
    std::string body;
    if (!url || !platform::HttpGet(url, "___Orvik___", body)) return nullptr;
    char* const buffer = new (std::nothrow) char[body.size() + 1];
    if (buffer) std::memcpy(buffer, body.c_str(), body.size() + 1);
    return buffer;
}

void ZEMFree_Internet_Buffer(char* buffer)
{
    delete[] buffer;
}

}  // namespace zemsdk_vq_infra
