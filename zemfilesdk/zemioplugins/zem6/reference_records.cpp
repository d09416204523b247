// What a file says about documents: the section "References", scene information and thumbnails.

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/shading/images/thumbnail.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/scene_info_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

// Writing.

bool KZemWriterZem6Impl::WriteReferences(KZemDocument& document, Zem6TypeWriteReferences& references)
{
    WriteBanner(" Document References");
    native::WriteReferences(
        *mFile, document, native::eNestedPaths, mMissingOriginals,
        [&](const KZemObject& object, const KString& name, bool) { references.Add(&object, name); });
    return CheckFileIsSound();
}

void KZemWriterZem6Impl::WriteSceneInfo(KZemDocumentInfo* info)
{
    if (info) native::WriteSceneInfo(*mFile, *info, *this);
}

bool KZemWriterZem6Impl::WriteThumbnailObject(KZemThumbnail& thumbnail)
{
    if (thumbnail.GetSize() == KZemThumbnail::eSizeNone) return false;
    WriteRecord(thumbnail, "Thumbnail", [&] { native::WriteThumbnail(*mFile, thumbnail, *this); });
    return true;
}

void KZemWriterZem6Impl::WriteThumbnailObjects(KZemDocument& document)
{
    ForMembersByDepth<KZemThumbnail>(document,
                                     [this](KZemThumbnail& thumbnail) { WriteThumbnailObject(thumbnail); });
}

// Reading.

bool KZemReaderZem6Impl::ReadReferences(KZemDocument& document, Zem6TypeReadReferences& references)
{
    native::ReadReferences(*mFile, document, references, false);
    return true;
}

KZemDocumentInfo* KZemReaderZem6Impl::ReadSceneInfo(const char* typeWord)
{
    return native::ReadSceneInfo(*mFile, typeWord, *this);
}

KZemDocumentInfo* KZemReaderZem6Impl::ReadSceneInfoRecord()
{
    return native::ReadSceneInfoRecord(*mFile, *this);
}

bool KZemReaderZem6Impl::ReadThumbnailObject(KZemThumbnail& thumbnail)
{
    native::ReadThumbnail(*mFile, thumbnail, *this);
    return thumbnail.GetSize() != KZemThumbnail::eSizeNone;
}

void KZemReaderZem6Impl::WriteSceneInfo(KZemDocumentInfo& info)
{
    native::WriteSceneInfo(*mFile, info, nullptr);
}

void KZemReaderZem6Impl::WriteThumbnail(KZemThumbnail& thumbnail)
{
    native::WriteEmbeddedThumbnail(*mFile, &thumbnail, nullptr);
}

}  // namespace zemsdk_vq_infra
