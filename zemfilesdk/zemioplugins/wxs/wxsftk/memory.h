#pragma once

#include <cstddef>
#include <cstring>
#include <type_traits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

/// Every block of the toolkit comes from the SDK's allocation hooks. The place of the request is ignored.
ZEMSDK_API void* Mallocwxs(size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void* Callocwxs(size_t count, size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void* Reallocwxs(void* block, size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void Freewxs(void* block, const char* file = nullptr, int line = 0);

/// Null for null and when there is no memory; no error is recorded.
ZEMSDK_API char* StrDupwxs(const char* text);

/// -1, 0 or 1, without regard to the case of ASCII letters.
ZEMSDK_API int StrICmpwxs(const char* a, const char* b);

/// Between the byte order of the file and that of the host, which are the same.
template <class T>
void CopyValuewxs(const T* source, T* target)
{
    static_assert(std::is_arithmetic_v<T>);
    std::memmove(target, source, sizeof(T));
}

}  // namespace zemsdk_vq_infra
