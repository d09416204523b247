#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

/// Writes the assets of a document to native files of version 7, and reads them. An asset is an object whose
/// property "BaseSchema" contains the name of a schema of the host's asset platform.
///
/// The file contains the assets as a library of this platform, which is stored in a property of an object.
/// Each asset is replaced by a proxy, which is a small object with the id of the asset. Use a new context for
/// each document that is read or written. If the host has no asset platform, the context does nothing.
class ZEMSDK_API KZemAssetReferenceContext {
public:
    explicit KZemAssetReferenceContext(KZemSdkManager& manager);
    /// Calls `RestoreAfterWrite`.
    ~KZemAssetReferenceContext();
    KZemAssetReferenceContext(const KZemAssetReferenceContext&) = delete;
    KZemAssetReferenceContext& operator=(const KZemAssetReferenceContext&) = delete;

    /// Sets the folder to which `ReadAssetReferences` extracts the files that are embedded in the library.
    /// Without a folder, these files aren't extracted.
    void SetMediaFolder(const KString& folder);

    /// Sets whether `WriteAssetReferences` embeds the files of the assets in the library. The default is
    /// false.
    void SetEmbedsFiles(bool embeds);

    /// Whether the document contains an asset library that can be read. This requires that the host has
    /// registered an asset platform and an `ILibraryRequest`.
    static bool HasAssets(const KZemDocument& document);
    /// Replaces the proxies in the document by their assets. If the library can't be read, returns false and
    /// leaves the document unchanged.
    ///
    /// If only some of the assets can't be created, returns true. The proxies of these assets and the library
    /// stay in the document.
    bool ReadAssetReferences(KZemDocument* document);

    /// Replaces the assets in the document by proxies, and adds the library. Call `RestoreAfterWrite` after
    /// the document has been written. If the library can't be created, returns false and leaves the document
    /// unchanged.
    ///
    /// If the document still contains proxies and their library from an earlier read, they are written as
    /// they are. The function then returns true without changing the document.
    bool WriteAssetReferences(KZemDocument* document);

    /// Undoes the changes of `WriteAssetReferences`, and restores the order and types of all connections.
    /// Older asset libraries that the new library has replaced are destroyed. Always returns true.
    ///
    /// `WriteAssetReferences` and `RestoreAfterWrite` don't notify listeners of changed connections.
    bool RestoreAfterWrite(KZemDocument* document);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
