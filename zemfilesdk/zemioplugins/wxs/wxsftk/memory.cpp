#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/throw_on_alloc_failure_p.h"

namespace zemsdk_vq_infra {

// The library usually throws an exception if there is no memory during an import or export.
// `KThrowOnAllocFailure off(false)` prevents this here, because the toolkit checks for null and records an
// error.

void* Mallocwxs(size_t size, const char*, int)
{
    const KThrowOnAllocFailure off(false);
    return ZemSdkMalloc(size);
}

void* Callocwxs(size_t count, size_t size, const char*, int)
{
    const KThrowOnAllocFailure off(false);
    return ZemSdkCalloc(count, size);
}

void* Reallocwxs(void* block, size_t size, const char*, int)
{
    const KThrowOnAllocFailure off(false);
    return ZemSdkRealloc(block, size);
}

void Freewxs(void* block, const char*, int)
{
    ZemSdkFree(block);
}

char* StrDupwxs(const char* text)
{
    const KThrowOnAllocFailure off(false);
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
