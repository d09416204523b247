#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLocalization;
struct KZemLocalizationManagerPrivate;

/// One family of translations: the XLIFF files of a folder whose names are a prefix, "-", the locale and
/// ".xlf", as in "ZEMLOG-fra.xlf". Each is loaded when it is first asked for.
///
/// The first question looks through the folder and makes "eng" the current locale when there is such a file.
/// Any thread may ask.
class ZEMSDK_API KZemLocalizationManager {
public:
    KZemLocalizationManager();
    ~KZemLocalizationManager();
    KZemLocalizationManager(const KZemLocalizationManager&) = delete;
    KZemLocalizationManager& operator=(const KZemLocalizationManager&) = delete;

    // Where the files are. Null and empty texts change nothing. Set both before the first question, or call
    // `ResetKnownLocales` afterwards.

    void SetLocalizationRepositoryFolder(const char* folder);
    KString GetLocalizationRepositoryFolder() const;
    void SetLocalizationBaseNamePrefix(const char* prefix);
    KString GetLocalizationBaseNamePrefix() const;
    /// The full path of the locale's file.
    KString GetLocalizationFileName(const char* locale) const;

    /// Looks through the folder, once.
    void InitializeKnownLocales() const;
    /// Deletes all localisations; the next question looks through the folder again.
    void ResetKnownLocales();
    int GetKnownLocaleCount() const;
    /// Empty out of range.
    KString GetKnownLocale(int index) const;

    // The localisations stay the manager's. Case makes no difference in the name of a locale.

    /// Null when there is no file that can be read.
    KZemLocalization* GetLocalization(const char* locale) const;
    /// A locale that can't be loaded leaves the current one.
    bool SetCurrentLocalization(const char* locale);
    KZemLocalization* GetCurrentLocalization() const;

private:
    std::unique_ptr<KZemLocalizationManagerPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
