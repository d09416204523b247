#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;
struct KZemLocalizationManagerPrivate;

/// Finds and loads the translations in a folder. There is an XLIFF file for each locale, such as
/// "ZEMLOG-fra.xlf". The name of a file consists of a common prefix, `-`, the locale and `.xlf`.
///
/// The manager lists the folder when a locale is first requested. "eng" then becomes the current locale if
/// there is a file for it. Each of the other files is loaded when its locale is first used. Several threads
/// can use the same manager.
class ZEMSDK_API KZemLocalizationManager {
public:
    KZemLocalizationManager();
    ~KZemLocalizationManager();
    KZemLocalizationManager(const KZemLocalizationManager&) = delete;
    KZemLocalizationManager& operator=(const KZemLocalizationManager&) = delete;

    // Location of the files. Set the folder and the prefix before you request the first locale, or call
    // `ResetKnownLocales` afterwards. Null and empty strings are ignored.

    void SetLocalizationRepositoryFolder(const char* folder);
    KString GetLocalizationRepositoryFolder() const;
    void SetLocalizationBaseNamePrefix(const char* prefix);
    KString GetLocalizationBaseNamePrefix() const;
    /// Returns the path of the file for this locale. The file doesn't have to exist.
    KString GetLocalizationFileName(const char* locale) const;

    /// Lists the files in the folder, unless this has already been done.
    void InitializeKnownLocales() const;
    /// Deletes all localizations. The folder is listed again when a locale is next requested.
    void ResetKnownLocales();
    int GetKnownLocaleCount() const;
    /// Returns the name of a locale, or an empty string if the index is out of range.
    KString GetKnownLocale(int index) const;

    // Localizations, which the manager owns. The names of locales aren't case-sensitive.

    /// Returns the translations for the locale, and loads them if necessary. Returns null if the file for the
    /// locale is missing or can't be read.
    KZemLocalization* GetLocalization(const char* locale) const;
    /// Makes this the current locale. If its file can't be loaded, returns false and keeps the previous
    /// locale.
    bool SetCurrentLocalization(const char* locale);
    /// Returns the translations for the current locale, which is "eng" by default. Returns null if no locale
    /// has been set and the file for "eng" can't be loaded.
    KZemLocalization* GetCurrentLocalization() const;

private:
    std::unique_ptr<KZemLocalizationManagerPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
