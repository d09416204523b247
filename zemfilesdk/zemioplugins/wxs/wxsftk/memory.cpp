#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

void* Mallocwxs(size_t size, const char*, int)
{
    return ZemSdkMalloc(size);
}

void* Callocwxs(size_t count, size_t size, const char*, int)
{
    return ZemSdkCalloc(count, size);
}

void* Reallocwxs(void* block, size_t size, const char*, int)
{
    return ZemSdkRealloc(block, size);
}

void Freewxs(void* block, const char*, int)
{
    ZemSdkFree(block);
}

char* StrDupwxs(const char* text)
{
    return ZemStrDup(text);
}

int StrICmpwxs(const char* a, const char* b)
{
    const auto lower = [](unsigned char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
    if (a == nullptr) a = "";
    if (b == nullptr) b = "";
    for (; lower(*a) == lower(*b); ++a, ++b) {
        if (*a == '\0') return 0;
    }
    return lower(*a) < lower(*b) ? -1 : 1;
}

}  // namespace zemsdk_vq_infra
