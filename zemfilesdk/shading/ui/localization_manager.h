#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;
struct KZemLocalizationManagerPrivate;

/// Finds and loads the translations in a folder. There is an XLIFF file for each locale, such as
/// "ZEMLOG-fra.xlf". Its name consists of a common prefix, `-`, the locale and `.xlf`.
///
/// The first query lists the folder, and makes "eng" the current locale if there is a file for it. The other
/// files are loaded when their locales are first used. Several threads can use the same manager.
class ZEMSDK_API KZemLocalizationManager {
public:
    KZemLocalizationManager();
    ~KZemLocalizationManager();
    KZemLocalizationManager(const KZemLocalizationManager&) = delete;
    KZemLocalizationManager& operator=(const KZemLocalizationManager&) = delete;

    // Location of the files. Set the folder and the prefix before the first query, or call
    // `ResetKnownLocales` afterwards. Null and empty strings are ignored.

    void SetLocalizationRepositoryFolder(const char* folder);
    KString GetLocalizationRepositoryFolder() const;
    void SetLocalizationBaseNamePrefix(const char* prefix);
    KString GetLocalizationBaseNamePrefix() const;
    /// Returns the path of the file for this locale, whether it exists or not.
    KString GetLocalizationFileName(const char* locale) const;

    /// Lists the folder, unless this has already been done.
    void InitializeKnownLocales() const;
    /// Deletes all localizations. The next query lists the folder again.
    void ResetKnownLocales();
    int GetKnownLocaleCount() const;
    /// Returns an empty string if the index is out of range.
    KString GetKnownLocale(int index) const;

    // Localizations, which the manager owns. The names of locales aren't case-sensitive.

    /// Returns null if the file for the locale is missing or can't be read.
    KZemLocalization* GetLocalization(const char* locale) const;
    /// Returns false and keeps the current locale if the new one can't be loaded.
    bool SetCurrentLocalization(const char* locale);
    /// Returns null if no locale has been set, and the file for "eng" can't be loaded.
    KZemLocalization* GetCurrentLocalization() const;

private:
    std::unique_ptr<KZemLocalizationManagerPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
