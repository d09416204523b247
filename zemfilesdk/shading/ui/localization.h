#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

struct KZemLocalizationPrivate;

/// The translations for one locale, such as "fra". Each text has an id, an English source and a translation,
/// which is called the target.
///
/// Not thread-safe: don't add texts while another thread reads them.
class ZEMSDK_API KZemLocalization {
public:
    /// Creates a localization without texts. The caller has to delete it.
    static KZemLocalization* Create(const char* localeName);
    ~KZemLocalization();
    KZemLocalization(const KZemLocalization&) = delete;
    KZemLocalization& operator=(const KZemLocalization&) = delete;

    const KString& GetLocaleName() const;

    /// Adds a text, or replaces the one with the same id. If `id` is null or empty, `source` is used as the
    /// id. Does nothing if `target` is null, or if `id` and `source` are both empty.
    void AddLocalizedMessage(const char* id, const char* source, const char* target);
    /// Returns the translation. If the id is unknown, returns `defaultText`, or `id` if `defaultText` is
    /// null.
    const char* GetLocalizedMessage(const char* id, const char* defaultText = nullptr) const;
    bool HasLocalizedMessage(const char* id) const;

    // Access by index. The texts are sorted by id.

    int GetLocalizedCount() const;
    /// Copies the id, the source and the translation of a text into the arguments that aren't null. Returns
    /// false if the index is out of range.
    bool GetLocalizedMessageByIndex(int index, KString* id, KString* source, KString* target) const;

private:
    friend struct KZemLocalizationPrivate;

    explicit KZemLocalization(const char* localeName);

    std::unique_ptr<KZemLocalizationPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
