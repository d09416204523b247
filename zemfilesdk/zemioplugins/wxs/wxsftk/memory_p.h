#pragma once

#include <cstring>

#include "zemfilesdk/zemioplugins/wxs/wxsftk/memory.h"
#include "zemfilesdk/zemioplugins/wxs/wxsftk/toolkit_state_p.h"

namespace zemsdk_vq_infra::wxsftk {

/// Checks and allocations that record their failure on the error stack.

/// Answers the condition; records the code when it is false.
inline bool Require(bool condition, ulongwxs code = ERR_INVALID_ARG)
{
    if (!condition) PushErrListwxs(code);
    return condition;
}

/// Zero-filled. Null for a count of 0, and with ERR_NO_MEM.
template <class T>
T* Allocate(size_t count = 1)
{
    if (count == 0) return nullptr;
    void* block = Callocwxs(count, sizeof(T));
    Require(block != nullptr, ERR_NO_MEM);
    return static_cast<T*>(block);
}

/// Null for no items, and with ERR_NO_MEM.
template <class T>
T* Duplicate(const T* items, size_t count)
{
    if (items == nullptr || count == 0) return nullptr;
    void* block = Mallocwxs(count * sizeof(T));
    if (Require(block != nullptr, ERR_NO_MEM)) std::memcpy(block, items, count * sizeof(T));
    return static_cast<T*>(block);
}

/// Null for null, and with ERR_NO_MEM.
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

/// The structure of a holder, made zero-filled when there is none. Null with ERR_INVALID_ARG or ERR_NO_MEM.
template <class T>
T* FillHolder(T** holder)
{
    if (!Require(holder != nullptr)) return nullptr;
    if (*holder == nullptr) *holder = Allocate<T>();
    return *holder;
}

/// Cuts the text to what the field holds and fills the rest with zeros. Null is the empty text.
template <size_t N>
void CopyText(char (&field)[N], const char* text)
{
    size_t length = 0;
    for (; text != nullptr && length < N - 1 && text[length] != '\0'; ++length) field[length] = text[length];
    std::memset(field + length, 0, N - length);
}

}  // namespace zemsdk_vq_infra::wxsftk
