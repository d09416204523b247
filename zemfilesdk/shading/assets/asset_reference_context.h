#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

/// Stores the assets of a document in native files of version 7, as a library of the host's asset platform.
/// An asset is an object whose property "BaseSchema" contains the name of a schema of this platform.
///
/// In the file, each asset is replaced by a proxy, which is a small object with the id of the asset. Another
/// object contains the library. Use a new context for each document that is read or written. If the host has
/// no asset platform, the context does nothing.
class ZEMSDK_API KZemAssetReferenceContext {
public:
    explicit KZemAssetReferenceContext(KZemSdkManager& manager);
    /// Calls `RestoreAfterWrite`.
    ~KZemAssetReferenceContext();
    KZemAssetReferenceContext(const KZemAssetReferenceContext&) = delete;
    KZemAssetReferenceContext& operator=(const KZemAssetReferenceContext&) = delete;

    /// Sets the folder to which `ReadAssetReferences` extracts the files that are embedded in the library. By
    /// default, they aren't extracted.
    void SetMediaFolder(const KString& folder);

    /// Sets whether `WriteAssetReferences` embeds the files of the assets in the library. By default, it
    /// doesn't.
    void SetEmbedsFiles(bool embeds);

    /// Whether the document contains a library, and the host has registered an asset platform and a request
    /// to read it.
    static bool HasAssets(const KZemDocument& document);
    /// Replaces the proxies in the document by their assets. If the platform can't read the library, returns
    /// false and leaves the document unchanged.
    ///
    /// If one of the assets can't be created, its proxy and the library stay in the document.
    bool ReadAssetReferences(KZemDocument* document);

    /// Replaces the assets in the document by proxies, and adds the library. Call `RestoreAfterWrite` after
    /// the document has been written. If the platform fails, returns false and leaves the document unchanged.
    ///
    /// A document that still contains proxies and their library isn't changed, because it can be written as
    /// it is.
    bool WriteAssetReferences(KZemDocument* document);

    /// Undoes the changes of `WriteAssetReferences`. All connections have their previous order and types
    /// again. Neither of the two functions notifies listeners of changed connections. Always returns true.
    bool RestoreAfterWrite(KZemDocument* document);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
