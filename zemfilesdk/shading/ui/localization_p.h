#pragma once

#include <map>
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
    ~KZemLocalizationPrivate();

    /// The one copy of a text. Null is the empty text.
    const char* Keep(const char* text);
    const KEntry* Find(const char* id) const;

    const KString mLocaleName;
    std::map<std::string_view, KEntry> mEntries;
    std::unordered_set<std::string_view> mPool;
};

}  // namespace zemsdk_vq_infra
