// The section "Summary", and the options that a reader makes of it.

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/summary_records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterZem6Impl::WriteExtensionSection(KZemScene& scene, int mediaCount)
{
    return native::WriteSummary(*mFile, scene, mediaCount, *this, scene.GetDocumentInfo());
}

void KZemReaderZem6Impl::ReadTakesSummary()
{
    native::ReadTakesSummary(*mFile, *mOptions, *this);
}

bool KZemReaderZem6Impl::WriteSummary(bool overwrite)
{
    return native::WriteSummary(*mFile, *mOptions, overwrite);
}

}  // namespace zemsdk_vq_infra
