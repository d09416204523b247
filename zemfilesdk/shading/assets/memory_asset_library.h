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
    /// The number of entries in a new value, such as 3 for a vector or 16 for a matrix. The entries are 0 or
    /// empty.
    int mCount = 1;
    std::string mFirstText = {};
    std::string mSecondText = {};
};

/// An asset platform for hosts that don't implement their own.
///
/// Create the manager, add the schemas of your assets, and register the manager. It must exist until it is
/// unregistered:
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
///   schemas. So you can read a library without adding its schemas.
/// - `eEmbedExternalFiles` is the only flag of `LibraryOptions` that has an effect.
/// - `extractFile` replaces a file with other content only if `overwrite` is set. Otherwise it appends a
///   number to the name of the extracted file.
/// - The path resolver looks for relative paths in the search folders, and then in the root folder. It also
///   accepts "file:" URIs. If it doesn't find a file, `resolve` returns false and the unchanged path.
/// - A search folder with a relative path is relative to the root folder.
/// - Access to an entry that doesn't exist throws `std::out_of_range`.
/// - A library can't be stored or read if it is larger than 2 GiB, or if a value has no entries. Lists can be
///   empty, except for lists of bytes or booleans.
/// - Libraries, readers and instances can outlive the manager. They aren't thread-safe.
class ZEMSDK_API KZemMemoryAssetLibraryManager : public quillmar::platform::assets::IAssetLibraryManager {
public:
    using IAssetInstance = quillmar::platform::assets::IAssetInstance;
    using IAssetLibrary = quillmar::platform::assets::IAssetLibrary;
    using IAssetSchema = quillmar::platform::assets::IAssetSchema;
    using UTF8String = quillmar::platform::core::string::UTF8String;

    explicit KZemMemoryAssetLibraryManager(const char* rootFolder);
    ~KZemMemoryAssetLibraryManager() override;

    /// Adds a schema, from which `createInstance` creates assets. The schema gets an additional string
    /// property, "BaseSchema", which contains its name. Objects with this property are treated as assets.
    ///
    /// Returns false if:
    /// - `name` is empty, or there is already a schema with this name
    /// - a property has no name, or the same name as another property
    /// - the count of a property is below 1. Lists can also have the count 0, except for lists of bytes or
    ///   booleans
    /// - `properties` contains "BaseSchema", and it isn't a single string
    bool AddSchema(const char* name, const char* assetType,
                   std::vector<KZemAssetPropertyDefinition> properties);
    /// Returns the request to register with `KZemSdkManager::SetQMARAssetLibraryRequest`. It contains no
    /// options, and belongs to this manager.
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
