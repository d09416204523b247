#pragma once

#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Describes a plug-in package that users can download: its version, its URL and messages to the user.
class ZEMSDK_API KZemProductInfo {
public:
    /// Takes ownership of `messages`, which can be null. Each item has a language as its text, and a pointer
    /// to the message as its reference (`KStringList::GetReferenceAt`). The message is a `KString` that was
    /// created with `new`.
    KZemProductInfo(const char* product, const char* packageVersion, const char* os, const char* version,
                    const char* buildNumber, const char* url, KStringList* messages, bool show);
    /// Creates a package with a single message. `Show` returns true.
    KZemProductInfo(const char* product, const char* packageVersion, const char* os, const char* version,
                    const char* buildNumber, const char* url, const char* language, const char* message);
    virtual ~KZemProductInfo();
    KZemProductInfo(const KZemProductInfo&) = delete;
    KZemProductInfo& operator=(const KZemProductInfo&) = delete;

    const KString& GetProduct() const { return mProduct; }
    /// Whether to show the package to users.
    bool Show() const { return mShow; }
    const KString& GetPackageVersion() const { return mPackageVersion; }
    const KString& GetOS() const { return mOS; }
    const KString& GetVersion() const { return mVersion; }
    const KString& GetBuildNumber() const { return mBuildNumber; }
    const KString& GetURL() const { return mURL; }

    int GetLangCount() const;
    /// `GetLang` and `GetMessageStr` return the language and the text of a message. They return an empty
    /// string if the index is out of range. `GetLang` also returns an empty string for downloaded messages.
    KString GetLang(int index) const;
    KString GetMessageStr(int index) const;

private:
    KString mProduct;
    bool mShow;
    KString mPackageVersion;
    KString mOS;
    KString mVersion;
    KString mBuildNumber;
    KString mURL;
    std::unique_ptr<KStringList> mMessages;
};

/// Downloads a list of packages, and finds those that are newer than the installed package.
///
/// The caller has to delete the packages that `FillArray` returns. Each call can return the packages of
/// earlier calls again. So delete them only after the last call, and each package only once. The builder
/// deletes all other packages.
class ZEMSDK_API KZemProductInfoBuilder {
public:
    /// Returns 0 if both packages belong to the same product.
    using ProductComparison = int (*)(const KZemProductInfo* reference, const KZemProductInfo* entry);
    /// A comparison function for `qsort`, which sorts packages from old to new. Both arguments point to a
    /// `KZemProductInfo*`.
    using OrderComparison = int (*)(const void* first, const void* second);

    KZemProductInfoBuilder() = default;
    virtual ~KZemProductInfoBuilder();
    KZemProductInfoBuilder(const KZemProductInfoBuilder&) = delete;
    KZemProductInfoBuilder& operator=(const KZemProductInfoBuilder&) = delete;

    /// Downloads a list of packages. Appends those to `result` that are newer than `reference`, belong to the
    /// same product, and for which `Show` returns true. This includes packages from the lists of earlier
    /// calls. Then sorts all of `result`. Waits until the download is complete.
    ///
    /// `language` is the code for the language of the messages, such as "ENU".
    ///
    /// Returns false and leaves `result` unchanged if the download fails, if the list isn't valid XML, or if
    /// a comparison function is null.
    bool FillArray(const char* address, KArrayTemplate<KZemProductInfo*>& result,
                   const KZemProductInfo* reference, ProductComparison compareProducts,
                   OrderComparison compareOrder, const char* language);

private:
    struct KEntry {
        KZemProductInfo* mInfo;
        bool mIsHandedOut;
    };

    KArrayTemplate<KEntry> mEntries;
};

}  // namespace zemsdk_vq_infra
