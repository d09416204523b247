#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/asset_platform.h"

namespace zemsdk_vq_infra {

/// One property of a schema.
struct KZemAssetPropertyDefinition {
    std::string mName;
    /// An `IProperty::EKind`.
    int mKind = 0;
    /// Bits of `IProperty::EFlag`, and any of the host's own.
    unsigned mFlags = 0;
    /// The entries of a new value, all 0 or empty: 3 for a vector, 16 for a matrix.
    int mCount = 1;
    std::string mFirstText = {};
    std::string mSecondText = {};
};

/// An asset platform for hosts that have none of their own. The host makes one, describes its assets and
/// registers it for as long as it lives:
///
/// ```
/// KZemMemoryAssetLibraryManager assets("/projects/house");
/// assets.pathResolver()->addSearchPath("textures");
/// assets.AddSchema("Bitmap", "texture", {{"File", IPropertyConstTable::IProperty::eUri}});
/// KZemSdkManager::SetQMARAssetLibraryManager(static_cast<IAssetLibraryManager*>(&assets));
/// KZemSdkManager::SetQMARAssetLibraryRequest(assets.GetLibraryRequest());
/// ```
///
/// - A stored library holds the added instances and all that they are connected to, each with its schema, so
///   that reading needs no schemas. Of the options only `eEmbedExternalFiles` has a meaning.
/// - Without `overwrite`, `extractFile` takes a numbered name where a file with other content is in the way.
/// - The resolver takes "file:" URIs too. It looks for a relative path in the search folders, then in the
///   root folder; a path that leads to no regular file comes back as it is, with false. A relative search
///   folder lies below the root folder.
/// - An index outside of a value throws `std::out_of_range`. Only lists are stored or read without entries,
///   and no library of more than 2 GiB.
/// - Libraries, readers and instances may outlive the manager. One thread at a time uses them.
class ZEMSDK_API KZemMemoryAssetLibraryManager : public quillmar::platform::assets::IAssetLibraryManager {
public:
    using IAssetInstance = quillmar::platform::assets::IAssetInstance;
    using IAssetLibrary = quillmar::platform::assets::IAssetLibrary;
    using IAssetSchema = quillmar::platform::assets::IAssetSchema;
    using UTF8String = quillmar::platform::core::string::UTF8String;

    explicit KZemMemoryAssetLibraryManager(const char* rootFolder);
    ~KZemMemoryAssetLibraryManager() override;

    /// Every schema also has the text "BaseSchema", which holds its name: that makes an object an asset.
    ///
    /// False when the name is empty or taken, when two properties share a name or "BaseSchema" is no single
    /// text, and for a count below 1. Only a list may begin empty, and none of bytes or booleans.
    bool AddSchema(const char* name, const char* assetType,
                   std::vector<KZemAssetPropertyDefinition> properties);
    /// The manager's own. Its readers have no wishes to be told.
    quillmar::platform::assets::ILibraryRequest* GetLibraryRequest();

    IAssetLibrary* openLibrary(const quillmar::platform::core::string::WideString& path) override;
    void closeLibrary(IAssetLibrary* library) override;
    IAssetLibrary* createLibrary(const quillmar::platform::assets::LibraryOptions& options) override;
    quillmar::platform::assets::IAssetLibraryReader* createLibraryReader() override;
    quillmar::platform::assets::IPathResolver* pathResolver() override;
    /// A full path that ends in a separator.
    UTF8String rootFolder() const override;
    const IAssetSchema* findSchema(const UTF8String& name) const override;
    /// An empty id becomes a random one.
    IAssetInstance* createInstance(const IAssetSchema* schema, const UTF8String& id,
                                   const UTF8String& name) override;

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
