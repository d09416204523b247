#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A text that exists once in the process: symbols of equal texts convert to the same pointer, so names
/// compare as pointers.
///
/// The texts live from AllocateGlobalStringSymbolMap to FreeGlobalStringSymbolMap, which the first and the
/// last SDK manager call. A symbol made outside that time is empty, and one that outlives it must not be
/// read.
class ZEMSDK_API KZemStringSymbol {
public:
    KZemStringSymbol() = default;
    /// Null gives the symbol of "".
    KZemStringSymbol(const char* text);
    /// Null gives the empty symbol.
    KZemStringSymbol& operator=(const char* text);

    /// The symbol of a text that is in use somewhere, else the empty symbol. Adds nothing.
    static KZemStringSymbol Find(const char* text);

    /// Null for the empty symbol.
    operator const char*() const { return mText ? mText->Buffer() : nullptr; }
    /// Also true for the symbol of "".
    bool IsEmpty() const { return !mText || mText->IsEmpty(); }

    static void AllocateGlobalStringSymbolMap();
    static void FreeGlobalStringSymbolMap();

private:
    const KString* mText = nullptr;
};

/// A small number for a pair of texts, the same for the same pair as long as the library is loaded. The first
/// pair gets 1.
class ZEMSDK_API KZemSymbol {
public:
    KZemSymbol(const char* name, const char* qualifier);

    uint32_t GetID() const { return mID; }
    bool operator==(const KZemSymbol& other) const { return mID == other.mID; }
    bool operator!=(const KZemSymbol& other) const { return mID != other.mID; }

private:
    uint32_t mID;
};

}  // namespace zemsdk_vq_infra
