#include "zemfilesdk/fileio/file_header_info.h"

namespace zemsdk_vq_infra {

KZemFileHeaderInfo::~KZemFileHeaderInfo() = default;

void KZemFileHeaderInfo::Reset()
{
    mDefaultRenderResolution.Reset();
    mFileVersion = 0;
    mCreationTimeStampPresent = false;
    mCreationTimeStamp = kLocalTime();
    mCreator.Empty();
    mFlagPLE = false;
    mFlagIOPlugin = false;
}

bool KZemFileHeaderInfo::ReadExtendedHeaderInformation(KZem*)
{
    return true;
}

}  // namespace zemsdk_vq_infra
