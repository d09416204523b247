#pragma once

#include <map>
#include <memory_resource>
#include <string_view>
#include <unordered_set>

#include "zemfilesdk/shading/ui/localization.h"

namespace zemsdk_vq_infra {

struct KZemLocalizationPrivate {
    /// A text with its translation. The strings are stored in `mPool`.
    struct KEntry {
        const char* mId;
        const char* mSource;
        const char* mTarget;
    };

    static const KZemLocalizationPrivate& Of(const KZemLocalization& l) { return *l.mPrivate; }

    explicit KZemLocalizationPrivate(const char* localeName) : mLocaleName(localeName) {}

    /// Returns the copy of `text` in `mPool`, and adds it if necessary. For null, returns an empty string.
    const char* Keep(const char* text);
    const KEntry* Find(const char* id) const;

    const KString mLocaleName;
    /// Allocates large blocks, because files can contain hundreds of thousands of texts. Single texts don't
    /// have to be freed, because they are never removed.
    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::map<std::string_view, KEntry> mEntries{&mMemory};
    std::pmr::unordered_set<std::string_view> mPool{&mMemory};
};

}  // namespace zemsdk_vq_infra
