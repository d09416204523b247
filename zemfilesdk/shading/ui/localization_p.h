#pragma once

#include <map>
#include <memory_resource>
#include <string_view>
#include <unordered_set>

#include "zemfilesdk/shading/ui/localization.h"

namespace zemsdk_vq_infra {

struct KZemLocalizationPrivate {
    /// A text with its translation. The strings come from `Keep`, so equal strings share their memory.
    struct KEntry {
        const char* mId;
        const char* mSource;
        const char* mTarget;
    };

    static const KZemLocalizationPrivate& Of(const KZemLocalization& l) { return *l.mPrivate; }

    explicit KZemLocalizationPrivate(const char* localeName) : mLocaleName(localeName) {}

    /// Returns a copy of `text` that exists as long as the localization. Equal texts share one copy. Returns
    /// an empty string if `text` is null.
    const char* Keep(const char* text);
    const KEntry* Find(const char* id) const;

    const KString mLocaleName;
    /// Allocates memory in large blocks, because files can contain hundreds of thousands of texts. The memory
    /// of a single text can't be freed, but this isn't necessary, because texts are never removed.
    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::map<std::string_view, KEntry> mEntries{&mMemory};
    std::pmr::unordered_set<std::string_view> mPool{&mMemory};
};

}  // namespace zemsdk_vq_infra
