// What a file says about documents: the section "References", scene information and thumbnails.

#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterZem6Impl::WriteReferences(KZemDocument& document, Zem6TypeWriteReferences& references)
{
    WriteBanner(" Document References");
    native::WriteReferences(
        *mFile, document, native::eNestedPaths,
        [&](const KZemObject& object, const KString& name, bool) { references.Add(&object, name); });
    return CheckFileIsSound();
}

bool KZemReaderZem6Impl::ReadReferences(KZemDocument& document, Zem6TypeReadReferences& references)
{
    native::ReadReferences(*mFile, document, references, false);
    return true;
}

}  // namespace zemsdk_vq_infra
