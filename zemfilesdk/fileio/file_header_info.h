#pragma once

#include <cstdint>

#include "zemfilesdk/base/local_time.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;

/// The size at which the camera of a file was last rendered.
class ZEMSDK_API KDefaultRenderResolution {
public:
    void Reset() { *this = KDefaultRenderResolution(); }

    /// True once a resolution has been recorded.
    bool mValid = false;
    KString mCameraName;
    KString mResolutionMode;
    double mResolutionW = 0.0;
    double mResolutionH = 0.0;
};

/// What the header of a native file says, on its way between importer or exporter and file engine.
class ZEMSDK_API KZemFileHeaderInfo {
public:
    KZemFileHeaderInfo() = default;
    KZemFileHeaderInfo(const KZemFileHeaderInfo&) = default;
    KZemFileHeaderInfo& operator=(const KZemFileHeaderInfo&) = default;
    virtual ~KZemFileHeaderInfo();

    virtual void Reset();

    /// Called while the header extension is the current level of the engine, for classes that read more of
    /// it.
    virtual bool ReadExtendedHeaderInformation(KZem* file);

    KDefaultRenderResolution mDefaultRenderResolution;
    /// 1000 for each major and 100 for each minor version: 7000.
    int32_t mFileVersion = 0;
    bool mCreationTimeStampPresent = false;
    kLocalTime mCreationTimeStamp;
    KString mCreator;
    bool mFlagPLE = false;
    /// The file was written by a plug-in.
    bool mFlagIOPlugin = false;
};

}  // namespace zemsdk_vq_infra
