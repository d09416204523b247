#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/assets/asset_platform.h"

namespace zemsdk_vq_infra {

/// Stores the files of assets by paths that lead from a search folder of the platform, so that a scene finds
/// them on another machine. What lies elsewhere keeps its path.
class ZEMSDK_API KZem7AssetPathSerializer
    : public quillmar::platform::assets::IAssetSerializer::IPathSerializer {
public:
    /// The platform outlives the serializer.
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
