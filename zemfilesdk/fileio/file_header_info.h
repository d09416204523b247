#pragma once

#include <cstdint>

#include "zemfilesdk/base/local_time.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;

/// The default camera, resolution mode and image size for rendering the scene of a native file.
class ZEMSDK_API KDefaultRenderResolution {
public:
    void Reset() { *this = KDefaultRenderResolution(); }

    /// Whether the other members have been set.
    bool mValid = false;
    KString mCameraName;
    KString mResolutionMode;
    double mResolutionW = 0.0;
    double mResolutionH = 0.0;
};

/// The information in the header of a native file. `KZem` fills it in when a file is opened. When a file is
/// created, `KZem` uses only the version and the render resolution.
class ZEMSDK_API KZemFileHeaderInfo {
public:
    KZemFileHeaderInfo() = default;
    KZemFileHeaderInfo(const KZemFileHeaderInfo&) = default;
    KZemFileHeaderInfo& operator=(const KZemFileHeaderInfo&) = default;
    virtual ~KZemFileHeaderInfo();

    virtual void Reset();

    /// Override this function to read additional records of the header from `file`. It is called while a file
    /// is being opened. If it returns false, opening the file fails.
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
