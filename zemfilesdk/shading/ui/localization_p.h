#pragma once

#include <map>
#include <memory_resource>
#include <string_view>
#include <unordered_set>

#include "zemfilesdk/shading/ui/localization.h"

namespace zemsdk_vq_infra {

struct KZemLocalizationPrivate {
    /// The texts are in the pool.
    struct KEntry {
        const char* mId;
        const char* mSource;
        const char* mTarget;
    };

    static const KZemLocalizationPrivate& Of(const KZemLocalization& l) { return *l.mPrivate; }

    explicit KZemLocalizationPrivate(const char* localeName) : mLocaleName(localeName) {}

    /// The one copy of a text. Null is the empty text.
    const char* Keep(const char* text);
    const KEntry* Find(const char* id) const;

    const KString mLocaleName;
    /// Nothing is ever removed, and files have texts by the hundred thousand.
    std::pmr::monotonic_buffer_resource mMemory;
    std::pmr::map<std::string_view, KEntry> mEntries{&mMemory};
    std::pmr::unordered_set<std::string_view> mPool{&mMemory};
};

}  // namespace zemsdk_vq_infra
