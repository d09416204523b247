#pragma once

#include <memory>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/asset_platform.h"

namespace zemsdk_vq_infra {

/// Defines a property of a schema for `KZemMemoryAssetLibraryManager`.
struct KZemAssetPropertyDefinition {
    std::string mName;
    /// The kind of the property, an `IProperty::EKind`.
    int mKind = 0;
    /// Bits of `IProperty::EFlag`. Hosts can add bits of their own.
    unsigned mFlags = 0;
    /// The number of entries in a new value, such as 3 for a vector or 16 for a matrix. New entries are 0 or
    /// empty.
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
/// - A stored library contains the added instances, all instances to which they are connected, and their
///   schemas. So you can read a library without calling `AddSchema`.
/// - `eEmbedExternalFiles` is the only flag of `LibraryOptions` that has an effect.
/// - If the folder already contains a different file with the same name, `extractFile` replaces that file
///   only if `overwrite` is set. Otherwise the extracted file gets a number, such as "wood_1.png".
/// - The path resolver looks for relative paths in the search folders, and then in the root folder. It also
///   accepts "file:" URIs. If it doesn't find a file, `resolve` returns false and the unchanged path.
/// - `addSearchPath` also accepts paths that are relative to the root folder.
/// - The functions of a value throw `std::out_of_range` if the value has no entry with the given index.
/// - A library can't be stored or read if its size is 2 GiB or more, or if one of its values has no entries.
///   Only lists can be empty, but not lists of binary values or booleans.
/// - Libraries, readers and instances can outlive the manager. They aren't thread-safe.
class ZEMSDK_API KZemMemoryAssetLibraryManager : public quillmar::platform::assets::IAssetLibraryManager {
public:
    using IAssetInstance = quillmar::platform::assets::IAssetInstance;
    using IAssetLibrary = quillmar::platform::assets::IAssetLibrary;
    using IAssetSchema = quillmar::platform::assets::IAssetSchema;
    using UTF8String = quillmar::platform::core::string::UTF8String;

    explicit KZemMemoryAssetLibraryManager(const char* rootFolder);
    ~KZemMemoryAssetLibraryManager() override;

    /// Adds a schema, from which `createInstance` creates assets. Assets have the string property
    /// "BaseSchema", which contains the name of their schema. If it isn't in `properties`, the function adds
    /// it.
    ///
    /// Returns false if:
    /// - `name` is null or empty, or there is already a schema with this name
    /// - a property has no name, or the same name as another property
    /// - the count of a property is below 1. Lists can also have the count 0, except for lists of binary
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
