#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/asset_platform.h"

namespace zemsdk_vq_infra {

/// Defines a property of an asset schema. Pass the definitions to `KZemMemoryAssetLibraryManager::AddSchema`.
struct KZemAssetPropertyDefinition {
    std::string mName;
    /// The kind of the property, a value of `IProperty::EKind`.
    int mKind = 0;
    /// A combination of `IProperty::EFlag` values. Hosts can use further bits for their own flags.
    unsigned mFlags = 0;
    /// The number of entries that the value has in a new asset, such as 3 for a vector or 16 for a matrix.
    /// These entries are 0 or empty.
    int mCount = 1;
    std::string mFirstText = {};
    std::string mSecondText = {};
};

/// An asset platform for hosts that don't implement the interfaces in `asset_platform.h` themselves. It
/// creates assets in memory, and stores them in libraries.
///
/// The manager must exist as long as it is registered. Create it, add the schemas of your assets, and then
/// register it:
///
/// ```
/// KZemMemoryAssetLibraryManager assets("/projects/house");
/// assets.pathResolver()->addSearchPath("textures");
/// assets.AddSchema("Bitmap", "texture", {{"File", IPropertyConstTable::IProperty::eUri}});
/// KZemSdkManager::SetQMARAssetLibraryManager(static_cast<IAssetLibraryManager*>(&assets));
/// KZemSdkManager::SetQMARAssetLibraryRequest(assets.GetLibraryRequest());
/// ```
///
/// - A stored library contains the assets that were added to it, all assets to which these are connected, and
///   the schemas of all these assets. So you can read a library without calling `AddSchema`.
/// - `eEmbedExternalFiles` is the only flag of `LibraryOptions` that has an effect.
/// - `extractFile` replaces an existing file with different content only if `overwrite` is set. Otherwise the
///   new file gets a numbered name, such as "wood_1.png".
/// - The path resolver searches for files with relative paths in the folders that were added with
///   `addSearchPath`, and then in the root folder. It also accepts "file:" URIs. If it doesn't find a file,
///   `resolve` returns false and sets `resolved` to the unchanged path.
/// - `addSearchPath` also accepts paths that are relative to the root folder.
/// - Functions that access an entry of a value throw `std::out_of_range` if there is no entry with the given
///   index.
/// - A library can't be stored or read if its size is 2 GiB or more, or if one of its values has no entries.
///   Lists are an exception: they can be empty, unless they contain binary values or booleans.
/// - Libraries, readers and assets can outlive the manager. They aren't thread-safe.
class ZEMSDK_API KZemMemoryAssetLibraryManager : public quillmar::platform::assets::IAssetLibraryManager {
public:
    using IAssetInstance = quillmar::platform::assets::IAssetInstance;
    using IAssetLibrary = quillmar::platform::assets::IAssetLibrary;
    using IAssetSchema = quillmar::platform::assets::IAssetSchema;
    using UTF8String = quillmar::platform::core::string::UTF8String;

    explicit KZemMemoryAssetLibraryManager(const char* rootFolder);
    ~KZemMemoryAssetLibraryManager() override;

    /// Adds a schema, which defines the properties of assets. To create an asset, pass the result of
    /// `findSchema` to `createInstance`.
    ///
    /// Each asset has the string property "BaseSchema", which contains the name of its schema. If
    /// `properties` doesn't contain this property, the function adds it.
    ///
    /// Returns false if:
    /// - `name` is null or empty, or there is already a schema with this name
    /// - a property has no name, or the same name as another property
    /// - `mCount` of a property is below 1. Lists can also have the count 0, unless they contain binary
    ///   values or booleans
    /// - `properties` contains "BaseSchema", but as a list or with a kind other than `eString`, `eIdentifier`
    ///   or `eText`
    bool AddSchema(const char* name, const char* assetType,
                   std::vector<KZemAssetPropertyDefinition> properties);
    /// Returns the request to register with `KZemSdkManager::SetQMARAssetLibraryRequest`. It contains no
    /// options, and is destroyed with this manager.
    quillmar::platform::assets::ILibraryRequest* GetLibraryRequest();

    IAssetLibrary* openLibrary(const quillmar::platform::core::string::WideString& path) override;
    void closeLibrary(IAssetLibrary* library) override;
    IAssetLibrary* createLibrary(const quillmar::platform::assets::LibraryOptions& options) override;
    quillmar::platform::assets::IAssetLibraryReader* createLibraryReader() override;
    quillmar::platform::assets::IPathResolver* pathResolver() override;
    /// Returns the absolute path of the root folder, with a separator at its end.
    UTF8String rootFolder() const override;
    const IAssetSchema* findSchema(const UTF8String& name) const override;
    /// Creates an asset. If `id` is empty, the asset gets a random id. Returns null if `schema` doesn't
    /// belong to this manager.
    IAssetInstance* createInstance(const IAssetSchema* schema, const UTF8String& id,
                                   const UTF8String& name) override;

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
