#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

struct KZemLocalizationPrivate;

/// The texts of one locale: each has an id, the English source and the translation, its target.
///
/// It has no lock: whoever adds texts sees to it that no other thread reads them.
class ZEMSDK_API KZemLocalization {
public:
    /// The caller deletes it.
    static KZemLocalization* Create(const char* localeName);
    ~KZemLocalization();
    KZemLocalization(const KZemLocalization&) = delete;
    KZemLocalization& operator=(const KZemLocalization&) = delete;

    const KString& GetLocaleName() const;

    /// Without an id the source is the id too. A text whose id is known replaces the one before; a null
    /// target adds nothing.
    void AddLocalizedMessage(const char* id, const char* source, const char* target);
    /// Without a default, an unknown id is the answer itself.
    const char* GetLocalizedMessage(const char* id, const char* defaultText = nullptr) const;
    bool HasLocalizedMessage(const char* id) const;

    // The texts in the order of their ids. Null pointers are passed over.

    int GetLocalizedCount() const;
    bool GetLocalizedMessageByIndex(int index, KString* id, KString* source, KString* target) const;

private:
    friend struct KZemLocalizationPrivate;

    explicit KZemLocalization(const char* localeName);

    std::unique_ptr<KZemLocalizationPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
