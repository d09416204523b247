#include "zemfilesdk/zemioplugins/native/reader_native.h"

#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/zemioplugins/native/reader_state_p.h"

namespace zemsdk_vq_infra {

void KZemReaderNative::GetVersion(int& major, int& minor, int& revision)
{
    const KZem* file = GetState().mFile;
    if (!file) return KZemReader::GetVersion(major, minor, revision);
    KZem::ProjectConvertVersionNumber(file->ProjectGetSectionVersion(0), major, minor, revision);
}

void KZemReaderNative::SetFlags(EFileOpenSpecialFlags flags)
{
    GetState().mParseGlobalSettings = flags & eParseForGlobalSettings;
    GetState().mParseStatistics = flags & eParseForStatistics;
}

bool KZemReaderNative::FileOpen(char* fileName, EFileOpenSpecialFlags flags)
{
    SetFlags(flags);
    return FileOpen(fileName);
}

bool KZemReaderNative::FileOpen(KFile* stream, EFileOpenSpecialFlags flags)
{
    SetFlags(flags);
    return FileOpen(stream);
}

bool KZemReaderNative::FileOpen(char* fileName)
{
    const bool isOpen = GetState().FileOpen(fileName);
    TakeRenderResolution();
    return isOpen;
}

void KZemReaderNative::TakeRenderResolution()
{
    ForgetDefaultRenderResolution();
    if (const KDefaultRenderResolution& found = GetState().mRenderResolution; found.mValid) {
        SetDefaultRenderResolution(found.mCameraName, found.mResolutionMode, found.mResolutionW,
                                   found.mResolutionH);
    }
}

bool KZemReaderNative::FileClose()
{
    return GetState().FileClose();
}

bool KZemReaderNative::IsFileOpen()
{
    return GetState().mOwnFile != nullptr;
}

KZemStreamOptions* KZemReaderNative::GetReadOptions(bool parseFile)
{
    return GetReadOptions(nullptr, parseFile);
}

KZemStreamOptions* KZemReaderNative::GetReadOptions(KZem* file, bool parseFile)
{
    return GetState().GetReadOptions(file, parseFile);
}

bool KZemReaderNative::Read(KZemDocument* document, KZemStreamOptions* options)
{
    return Read(document, options, nullptr);
}

bool KZemReaderNative::Read(KZemDocument* document, KZemStreamOptions* options, KZem* file)
{
    const KZemNotificationBatch changes;
    if (!document) {
        GetError().SetLastErrorID(eInvalidDocumentHandle);
        return false;
    }
    return GetState().Read(*document, dynamic_cast<KZemStreamOptionsZemReader*>(options), file);
}

bool KZemReaderNative::GetAxisInfo(KZemAxisSystem* axisSystem, KZemSystemUnit* systemUnit)
{
    if (!axisSystem || !systemUnit) return false;
    *axisSystem = GetState().mAxisSystem;
    *systemUnit = GetState().mSystemUnit;
    return true;
}

bool KZemReaderNative::GetStatistics(KZemStatistics* statistics)
{
    if (!statistics) return false;
    const KZemStatisticsZem* found = GetState().mStatistics.get();
    if (!found) {
        statistics->Reset();
        return false;
    }
    *statistics = *found;
    return true;
}

}  // namespace zemsdk_vq_infra
