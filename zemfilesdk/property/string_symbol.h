#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// An interned string: equal strings are stored only once in the process. Symbols with equal strings convert
/// to the same pointer, so you can compare the pointers instead of the strings.
///
/// The strings exist as long as there is an SDK manager: the first manager calls
/// `AllocateGlobalStringSymbolMap`, and the last one calls `FreeGlobalStringSymbolMap`. A symbol that is
/// created at any other time has no string. Don't use a symbol after the strings have been freed.
class ZEMSDK_API KZemStringSymbol {
public:
    KZemStringSymbol() = default;
    /// If `text` is null, creates the symbol of an empty string.
    KZemStringSymbol(const char* text);
    /// If `text` is null, removes the string from the symbol. The conversion to `const char*` then returns
    /// null.
    KZemStringSymbol& operator=(const char* text);

    /// Returns the symbol of `text` if this string is already stored. Otherwise returns a symbol without a
    /// string, and doesn't store `text`.
    static KZemStringSymbol Find(const char* text);

    /// Returns the string, or null if the symbol has none.
    operator const char*() const { return mText ? mText->Buffer() : nullptr; }
    /// Whether the symbol has no string or an empty one.
    bool IsEmpty() const { return !mText || mText->IsEmpty(); }

    static void AllocateGlobalStringSymbolMap();
    static void FreeGlobalStringSymbolMap();

private:
    const KString* mText = nullptr;
};

/// An id for a pair of strings. Equal pairs have the same id until the process ends. The ids start at 1 and
/// increase with each new pair.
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
