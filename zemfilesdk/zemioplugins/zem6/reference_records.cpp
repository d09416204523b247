// Writes the scene information, and the section "References", which lists the originals of reference clones.

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/zemioplugins/native/document_references_p.h"
#include "zemfilesdk/zemioplugins/native/scene_info_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterZem6Impl::WriteReferences(KZemDocument& document, Zem6TypeWriteReferences& references)
{
    WriteBanner(" Document References");
    native::WriteReferences(
        *mFile, document, native::eNestedPaths, mSettings, mMissingOriginals,
        [&](const KZemObject& object, const KString& name, bool) { references.Add(&object, name); });
    return CheckFileIntegrity();
}

void KZemWriterZem6Impl::WriteSceneInfo(KZemDocumentInfo* info)
{
    if (info) native::WriteSceneInfo(*mFile, *info, *this);
}

}  // namespace zemsdk_vq_infra
