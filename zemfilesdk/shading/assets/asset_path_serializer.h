#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/asset_platform.h"

namespace zemsdk_vq_infra {

/// Makes the paths of asset files relative to a search folder of the asset platform, so that the files are
/// found on other machines too. Doesn't change absolute paths outside of the platform's root folder, or paths
/// of files that the platform doesn't find.
class ZEMSDK_API KZem7AssetPathSerializer
    : public quillmar::platform::assets::IAssetSerializer::IPathSerializer {
public:
    /// `platform` must exist as long as the serializer.
    explicit KZem7AssetPathSerializer(quillmar::platform::assets::IAssetLibraryManager& platform)
        : mPlatform(platform)
    {
    }

    void serializePath(const quillmar::platform::core::string::IString& path,
                       quillmar::platform::core::string::IString& stored) override;
    ~KZem7AssetPathSerializer() override;

private:
    quillmar::platform::assets::IAssetLibraryManager& mPlatform;
};

}  // namespace zemsdk_vq_infra
