#pragma once

#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/toolkit_state_p.h"

namespace zemsdk_vq_infra::wxsftk {

// Checks and allocations that record an error if they fail.

/// Returns `condition`. If it is false, also adds `code` to the error stack.
inline bool Require(bool condition, ulongwxs code = ERR_INVALID_ARG)
{
    if (!condition) PushErrListwxs(code);
    return condition;
}

/// Allocates an array filled with zeros. Returns null if `count` is 0. If there is no memory, returns null
/// and records ERR_NO_MEM.
template <class T>
T* Allocate(size_t count = 1)
{
    if (count == 0) return nullptr;
    void* block = Callocwxs(count, sizeof(T));
    Require(block != nullptr, ERR_NO_MEM);
    return static_cast<T*>(block);
}

/// Returns a copy of the array, or null if the array is empty. If there is no memory, returns null and
/// records ERR_NO_MEM.
template <class T>
T* Duplicate(const T* items, size_t count)
{
    if (items == nullptr || count == 0) return nullptr;
    void* block = Mallocwxs(count * sizeof(T));
    if (Require(block != nullptr, ERR_NO_MEM)) std::memcpy(block, items, count * sizeof(T));
    return static_cast<T*>(block);
}

/// Returns a copy of the string, or null if `text` is null. If there is no memory, returns null and records
/// ERR_NO_MEM.
inline char* DuplicateText(const char* text)
{
    return text != nullptr ? Duplicate(text, std::strlen(text) + 1) : nullptr;
}

template <class T>
void Release(T*& block)
{
    Freewxs(block);
    block = nullptr;
}

/// Returns the structure to which `*holder` points. If `*holder` is null, first allocates a structure that is
/// filled with zeros. Returns null and records an error if `holder` is null or there is no memory.
template <class T>
T* GetOrAllocate(T** holder)
{
    if (!Require(holder != nullptr)) return nullptr;
    if (*holder == nullptr) *holder = Allocate<T>();
    return *holder;
}

/// Copies a string into a field, and fills the rest of the field with zeros. Truncates the string if it is
/// too long. Null counts as an empty string.
template <size_t N>
void CopyText(char (&field)[N], const char* text)
{
    size_t length = 0;
    for (; text != nullptr && length < N - 1 && text[length] != '\0'; ++length) field[length] = text[length];
    std::memset(field + length, 0, N - length);
}

}  // namespace zemsdk_vq_infra::wxsftk
