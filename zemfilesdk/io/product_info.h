#pragma once

#include <memory>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// One plug-in package that can be downloaded: its version, its address and what to tell the user.
class ZEMSDK_API KZemProductInfo {
public:
    /// Takes over the list, which may be null. An item's text is a language, and its reference a `KString`
    /// made with new that holds the message.
    KZemProductInfo(const char* product, const char* packageVersion, const char* os, const char* version,
                    const char* buildNumber, const char* url, KStringList* messages, bool show);
    /// With one message, and shown.
    KZemProductInfo(const char* product, const char* packageVersion, const char* os, const char* version,
                    const char* buildNumber, const char* url, const char* language, const char* message);
    virtual ~KZemProductInfo();
    KZemProductInfo(const KZemProductInfo&) = delete;
    KZemProductInfo& operator=(const KZemProductInfo&) = delete;

    const KString& GetProduct() const { return mProduct; }
    bool Show() const { return mShow; }
    const KString& GetPackageVersion() const { return mPackageVersion; }
    const KString& GetOS() const { return mOS; }
    const KString& GetVersion() const { return mVersion; }
    const KString& GetBuildNumber() const { return mBuildNumber; }
    const KString& GetURL() const { return mURL; }

    int GetLangCount() const;
    /// Both are empty for an index that no message has. So is the language of a downloaded message.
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

/// Downloads a list of packages and picks those that come after the one that the host has.
///
/// An entry that was handed out belongs to the host, which deletes it once it has made its last call of
/// `FillArray`. The others go with the builder.
class ZEMSDK_API KZemProductInfoBuilder {
public:
    /// 0 for two entries of the same product.
    using ProductComparison = int (*)(const KZemProductInfo* reference, const KZemProductInfo* entry);
    /// As for `qsort`: both arguments point to a pointer to an entry.
    using OrderComparison = int (*)(const void* first, const void* second);

    KZemProductInfoBuilder() = default;
    virtual ~KZemProductInfoBuilder();
    KZemProductInfoBuilder(const KZemProductInfoBuilder&) = delete;
    KZemProductInfoBuilder& operator=(const KZemProductInfoBuilder&) = delete;

    /// Appends the shown entries of the reference's product that come after it, of this document and of all
    /// that the builder has read before, and sorts the whole array. Messages are those of the language, a
    /// code such as "ENU". Waits for the download.
    ///
    /// False when that fails or brings no XML, or a comparison is missing; the array is then as it was.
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
