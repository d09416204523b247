#pragma once

#include <cstdint>

#include "zemfilesdk/base/local_time.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;

/// The camera, resolution mode and image size with which a scene is rendered by default. Native files store
/// them in their header.
class ZEMSDK_API KDefaultRenderResolution {
public:
    void Reset() { *this = KDefaultRenderResolution(); }

    /// Whether the members below have been set.
    bool mValid = false;
    KString mCameraName;
    KString mResolutionMode;
    double mResolutionW = 0.0;
    double mResolutionH = 0.0;
};

/// The information in the header of a native file. When `KZem` opens a file, it fills in the members. When it
/// creates a file, it uses only the version and the render resolution.
class ZEMSDK_API KZemFileHeaderInfo {
public:
    KZemFileHeaderInfo() = default;
    KZemFileHeaderInfo(const KZemFileHeaderInfo&) = default;
    KZemFileHeaderInfo& operator=(const KZemFileHeaderInfo&) = default;
    virtual ~KZemFileHeaderInfo();

    virtual void Reset();

    /// Override this function to read additional records of the header from `file`. `KZem` calls the function
    /// while it opens a file with a header extension. If the function returns false, opening the file fails.
    virtual bool ReadExtendedHeaderInformation(KZem* file);

    KDefaultRenderResolution mDefaultRenderResolution;
    /// The version of the file, such as 6100 for version 6.1.
    int32_t mFileVersion = 0;
    bool mCreationTimeStampPresent = false;
    kLocalTime mCreationTimeStamp;
    KString mCreator;
    bool mFlagPLE = false;
    /// Whether a plug-in has written the file.
    bool mFlagIOPlugin = false;
};

}  // namespace zemsdk_vq_infra
