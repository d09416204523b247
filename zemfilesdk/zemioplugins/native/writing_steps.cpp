#include "zemfilesdk/zemioplugins/native/writing_steps_p.h"

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/new_objects.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/scene/take_info.h"
#include "zemfilesdk/shading/assets/media_names_p.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"

namespace zemsdk_vq_infra::native {

void ReportWriteError(KZem& file, KZemWriter::EError id, KError& error)
{
    KString text = file.GetLastErrorString();
    // `KZem` and the writers have different texts for a full disk. Use the text of the writers.
    if (text == file.GetError().GetErrorString(KZem::eOutOfDiskSpace))
        text = error.GetErrorString(KZemWriter::eOutOfDiskSpace);
    error.SetLastErrorID(id);
    if (!text.IsEmpty()) error.SetLastErrorString(text);
}

void ReportCreationError(KZem& file, KError& error)
{
    KZemWriter::EError id = KZemWriter::eUnidentifiedError;
    if (file.GetLastErrorID() == KZem::eFileCorrupted) id = KZemWriter::eFileCorrupted;
    if (file.GetLastErrorID() == KZem::eFileNotCreated) id = KZemWriter::eFileNotCreated;
    ReportWriteError(file, id, error);
}

bool CloseWrittenFile(std::unique_ptr<KZem> file, KError& error)
{
    if (!file) {
        error.SetLastErrorID(KZemWriter::eFileNotOpened);
        return false;
    }
    if (file->ProjectClose()) return true;
    const bool wasOpen = file->GetLastErrorID() != KZem::eFileNotOpened;
    ReportWriteError(*file, wasOpen ? KZemWriter::eUnidentifiedError : KZemWriter::eFileNotOpened, error);
    return false;
}

void WritePassword(KZem& file, const KString& password, KString& message)
{
    if (password.IsEmpty()) return;
    file.WritePassword(password);
    if (!file.IsBinary()) message += "The password has no effect: anyone can read an ASCII file.\n";
}

KConnectedMedia::KConnectedMedia(KZemDocument& document, EPacked packed)
{
    const KZemNewObjects made(*document.GetZemSdkManager());
    mBackgrounds = KZemTextureBackgrounds(document);
    for (KZemDocument* each : GetDocumentsWithin(document)) {
        each->ConnectVideos();
        for (KZemVideo* video : KZemConnectMissingVideos(*each)) mMissingVideos.push_back(video);
        if (packed == eNothing) continue;
        for (KZemVideo* video : KZemConnectVideosOfLights(*each, packed == eMedia))
            mMissingVideos.push_back(video);
    }
}

KConnectedMedia::~KConnectedMedia()
{
    for (KZemVideo* video : mMissingVideos) video->Destroy();
    KRetryOnAllocFailure([this] {
        for (; !mBackgrounds.empty(); mBackgrounds.pop_back()) {
            if (KZemObject* video = mBackgrounds.back()->GetSrcObject(KZemVideo::ClassId)) video->Destroy();
            mBackgrounds.back()->Destroy();
        }
    });
}

KTakeSpans::KTakeSpans(KZemDocument& document)
{
    for (KZemDocument* each : GetDocumentsWithin(document)) {
        KArrayTemplate<KString*> names;
        each->FillTakeNameArray(names);
        for (int i = 0; i < names.GetCount(); ++i) {
            const std::unique_ptr<KString> name(names[i]);
            const KZemTakeInfo* take = each->GetTakeInfo(*name);
            const bool hasLocalSpan = take && !(take->mLocalTimeSpan == KTimeSpan());
            const bool hasReferenceSpan = take && !(take->mReferenceTimeSpan == KTimeSpan());
            if (!hasLocalSpan || !hasReferenceSpan)
                mTakes.push_back({each, *name, hasLocalSpan, hasReferenceSpan});
        }
    }
}

KTakeSpans::~KTakeSpans()
{
    KRetryOnAllocFailure([this] {
        for (const KOpenTake& open : mTakes) {
            KZemTakeInfo* take = open.mDocument->GetTakeInfo(open.mName);
            if (take && !open.mHasLocalSpan) take->mLocalTimeSpan = KTimeSpan();
            if (take && !open.mHasReferenceSpan) take->mReferenceTimeSpan = KTimeSpan();
        }
    });
}

bool CheckWrittenFile(KZem& file, KError& error)
{
    if (file.GetLastErrorID() == KZem::eNoError) return true;
    ReportWriteError(file, KZemWriter::eOutOfDiskSpace, error);
    return false;
}

}  // namespace zemsdk_vq_infra::native
