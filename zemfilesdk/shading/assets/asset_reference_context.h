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
/// The platform stores the assets in a library. The file contains this library as the value of a property,
/// and a proxy in place of each asset. A proxy is a small object with the id of its asset. Use a new context
/// for each document that is read or written. If the host has no asset platform, the context does nothing.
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
    /// Replaces each proxy in the document by the asset that it represents. If the asset library can't be
    /// read, returns false and leaves the document unchanged.
    ///
    /// If the library can be read, but some assets can't be created, returns true. The library and the
    /// proxies of these assets then stay in the document.
    bool ReadAssetReferences(KZemDocument* document);

    /// Replaces the assets in the document by proxies, and adds a library that contains the assets. Call
    /// `RestoreAfterWrite` after the document has been written. If the platform can't store the assets,
    /// returns false and leaves the document unchanged.
    ///
    /// If `ReadAssetReferences` has left proxies and their library in the document, they are written as they
    /// are. `WriteAssetReferences` then returns true without changing the document.
    bool WriteAssetReferences(KZemDocument* document);

    /// Undoes the changes of `WriteAssetReferences`, and restores the order and types of the connections.
    /// Older asset libraries that `WriteAssetReferences` has replaced are destroyed, because no proxies refer
    /// to them any more. Always returns true.
    ///
    /// `WriteAssetReferences` and `RestoreAfterWrite` don't notify listeners of changed connections.
    bool RestoreAfterWrite(KZemDocument* document);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
