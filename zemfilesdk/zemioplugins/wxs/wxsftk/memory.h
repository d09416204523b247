#pragma once

#include <cstddef>
#include <cstring>
#include <type_traits>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/types.h"

namespace zemsdk_vq_infra {

/// `Mallocwxs`, `Callocwxs`, `Reallocwxs` and `Freewxs` call the allocation functions that hosts can replace
/// with `SetMallocHandler` and the like. They ignore `file` and `line`. If there is no memory, they return
/// null and record no error.
ZEMSDK_API void* Mallocwxs(size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void* Callocwxs(size_t count, size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void* Reallocwxs(void* block, size_t size, const char* file = nullptr, int line = 0);
ZEMSDK_API void Freewxs(void* block, const char* file = nullptr, int line = 0);

/// Returns a copy of the string, which the caller frees with `Freewxs`. Returns null if `text` is null or
/// there is no memory, and records no error.
ZEMSDK_API char* StrDupwxs(const char* text);

/// Compares two strings without regard to the case of ASCII letters. Returns -1, 0 or 1. Null counts as an
/// empty string.
ZEMSDK_API int StrICmpwxs(const char* a, const char* b);

/// Converts a value between the byte order of files and that of the machine. This only copies the value,
/// because all supported machines have the byte order of the files.
template <class T>
void CopyValuewxs(const T* source, T* target)
{
    static_assert(std::is_arithmetic_v<T>);
    std::memmove(target, source, sizeof(T));
}

}  // namespace zemsdk_vq_infra
