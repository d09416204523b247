#pragma once

#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

/// Stores the assets of a document in a version-7 file as the library of the host's asset platform, and gets
/// them back. An asset is an object whose property "BaseSchema" names a schema of the platform.
///
/// In the file, small objects that know the ids of the assets, the proxies, stand in their places, and
/// another object holds the library. Each write and each read has a context of its own. Without a platform it
/// does nothing.
class ZEMSDK_API KZemAssetReferenceContext {
public:
    explicit KZemAssetReferenceContext(KZemSdkManager& manager);
    /// Puts back what `RestoreAfterWrite` was not called for.
    ~KZemAssetReferenceContext();
    KZemAssetReferenceContext(const KZemAssetReferenceContext&) = delete;
    KZemAssetReferenceContext& operator=(const KZemAssetReferenceContext&) = delete;

    /// Where files go that lie inside the library. Without a folder they stay there.
    void SetMediaFolder(const KString& folder);

    /// Whether the files that assets name are to go into the library. They don't by default.
    void SetEmbedsFiles(bool embeds);

    /// Whether a document that was read has any, and somebody who makes them.
    static bool HasAssets(const KZemDocument& document);
    /// Puts the assets into the places of their proxies. False, with the document as it was, when the
    /// platform refuses the library.
    ///
    /// A proxy whose asset can't be made stays, and then so does the library.
    bool ReadAssetReferences(KZemDocument* document);

    /// Gives the document the form that is written. False, with the document as it was, when the platform
    /// fails.
    ///
    /// A document that still holds proxies and their library stays as it is: it can be written like that.
    bool WriteAssetReferences(KZemDocument* document);

    /// Puts everything back: each connection to its place on both sides, with its type. Nobody is told of
    /// these changes, nor of those that they undo. Always true.
    bool RestoreAfterWrite(KZemDocument* document);

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
