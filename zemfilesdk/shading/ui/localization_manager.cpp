#include "zemfilesdk/shading/ui/localization_manager.h"

#include <chrono>
#include <iterator>
#include <map>
#include <set>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/lock.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/xliff.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kExtension[] = "xlf";
constexpr char kFirstLocale[] = "eng";
constexpr std::chrono::seconds kPause(10);

using KGuard = platform::LockGuard;

struct KNoCaseOrder {
    bool operator()(const KString& a, const KString& b) const { return KCompareNoCase(a, b) < 0; }
};

}  // namespace

/// The state of a manager. Lock `mLock` before you use anything else.
struct KZemLocalizationManagerPrivate {
    KString GetFileName(const char* locale) const { return mPrefix + "-" + locale + "." + kExtension; }

    void Scan()
    {
        if (mIsInitialized) return;
        if (!mPrefix.IsEmpty()) ListFiles();
        mIsInitialized = true;
        if (!mCurrent) mCurrent = Get(kFirstLocale);
    }

    void ListFiles()
    {
        KDir folder;
        if (!folder.Open(mFolder.IsEmpty() ? "./" : mFolder.Buffer())) return;
        do {
            const KString name = folder.Name();
            if (folder.GetType() != kDirEntFile || KCompareNoCase(name.Left(mPrefix.GetLen()), mPrefix) != 0)
                continue;
            mFiles.insert(name);
            const KString extension = ExtractFileExtension(name);
            const size_t begin = mPrefix.GetLen() + 1;
            const size_t end = name.GetLen() - extension.GetLen() - 1;
            if (extension == kExtension && begin < end) mLocales.try_emplace(name.Mid(begin, end - begin));
        } while (folder.Next());
    }

    KZemLocalization* Get(const char* locale)
    {
        if (!locale || !*locale) return nullptr;
        Scan();
        const auto known = mLocales.find(locale);
        if (known != mLocales.end() && known->second) return known->second.get();
        const KString name = known != mLocales.end() ? known->first : KString(locale);
        std::unique_ptr<KZemLocalization> loaded = Load(name, FindFile(locale));
        return loaded ? (mLocales[name] = std::move(loaded)).get() : nullptr;
    }

    /// Loads a file. Returns null if the file is missing or damaged.
    ///
    /// User interfaces translate many texts, and each translation can call this function. So a damaged file
    /// isn't parsed again until its content changes or the time `kPause` has passed.
    std::unique_ptr<KZemLocalization> Load(const char* locale, const KString& file)
    {
        if (!FileExist(file)) return nullptr;
        // Compare the content, because the size and the time of the file aren't enough: both can stay the
        // same if the file is fixed right after it was written.
        std::string content;
        if (platform::IsRegularFile(file.Buffer())) platform::ReadFile(file.Buffer(), content);
        const size_t hash = std::hash<std::string>()(content);
        const auto now = std::chrono::steady_clock::now();
        const auto failure = mFailures.find(file);
        if (failure != mFailures.end() && failure->second.mHash == hash &&
            now - failure->second.mTime < kPause) {
            return nullptr;
        }
        std::unique_ptr<KZemLocalization> loaded(LoadXLIFF(locale, file));
        if (!loaded) mFailures[file] = {hash, now};
        return loaded;
    }

    /// Returns the path of the file for the locale. Prefers a file with exactly the expected name, but also
    /// finds one whose name differs only in upper and lower case.
    KString FindFile(const char* locale) const
    {
        const KString name = GetFileName(locale);
        const KString path = MakeFullPath(mFolder, name);
        const auto similar = FileExist(path) ? mFiles.end() : mFiles.find(name);
        return similar != mFiles.end() ? MakeFullPath(mFolder, *similar) : path;
    }

    /// A failed attempt to load a file: the hash of the file's content, and the time of the attempt.
    struct KFailure {
        size_t mHash;
        std::chrono::steady_clock::time_point mTime;
    };

    /// Recursive, because public functions call each other while they hold the lock.
    platform::Lock mLock;
    KString mFolder;
    KString mPrefix;
    bool mIsInitialized = false;
    /// The files in the folder whose names start with the prefix.
    std::set<KString, KNoCaseOrder> mFiles;
    /// The localizations by locale. A localization is null until it is loaded.
    std::map<KString, std::unique_ptr<KZemLocalization>, KNoCaseOrder> mLocales;
    KZemLocalization* mCurrent = nullptr;
    std::map<KString, KFailure> mFailures;
};

KZemLocalizationManager::KZemLocalizationManager()
    : mPrivate(std::make_unique<KZemLocalizationManagerPrivate>())
{
}

KZemLocalizationManager::~KZemLocalizationManager() = default;

void KZemLocalizationManager::SetLocalizationRepositoryFolder(const char* folder)
{
    const KGuard guard(mPrivate->mLock);
    if (folder && *folder) mPrivate->mFolder = folder;
}

KString KZemLocalizationManager::GetLocalizationRepositoryFolder() const
{
    const KGuard guard(mPrivate->mLock);
    return mPrivate->mFolder;
}

void KZemLocalizationManager::SetLocalizationBaseNamePrefix(const char* prefix)
{
    const KGuard guard(mPrivate->mLock);
    if (prefix && *prefix) mPrivate->mPrefix = prefix;
}

KString KZemLocalizationManager::GetLocalizationBaseNamePrefix() const
{
    const KGuard guard(mPrivate->mLock);
    return mPrivate->mPrefix;
}

KString KZemLocalizationManager::GetLocalizationFileName(const char* locale) const
{
    const KGuard guard(mPrivate->mLock);
    return MakeFullPath(mPrivate->mFolder, mPrivate->GetFileName(locale));
}

void KZemLocalizationManager::InitializeKnownLocales() const
{
    const KGuard guard(mPrivate->mLock);
    mPrivate->Scan();
}

void KZemLocalizationManager::ResetKnownLocales()
{
    const KGuard guard(mPrivate->mLock);
    mPrivate->mCurrent = nullptr;
    mPrivate->mLocales.clear();
    mPrivate->mFiles.clear();
    mPrivate->mFailures.clear();
    mPrivate->mIsInitialized = false;
}

int KZemLocalizationManager::GetKnownLocaleCount() const
{
    const KGuard guard(mPrivate->mLock);
    mPrivate->Scan();
    return static_cast<int>(mPrivate->mLocales.size());
}

KString KZemLocalizationManager::GetKnownLocale(int index) const
{
    const KGuard guard(mPrivate->mLock);
    if (index < 0 || index >= GetKnownLocaleCount()) return "";
    return std::next(mPrivate->mLocales.begin(), index)->first;
}

KZemLocalization* KZemLocalizationManager::GetLocalization(const char* locale) const
{
    const KGuard guard(mPrivate->mLock);
    return mPrivate->Get(locale);
}

bool KZemLocalizationManager::SetCurrentLocalization(const char* locale)
{
    const KGuard guard(mPrivate->mLock);
    KZemLocalization* localization = mPrivate->Get(locale);
    if (localization) mPrivate->mCurrent = localization;
    return localization != nullptr;
}

KZemLocalization* KZemLocalizationManager::GetCurrentLocalization() const
{
    const KGuard guard(mPrivate->mLock);
    mPrivate->Scan();
    return mPrivate->mCurrent;
}

}  // namespace zemsdk_vq_infra
