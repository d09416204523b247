#include "zemfilesdk/zemioplugins/native/record_form.h"

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

RecordForm::~RecordForm() = default;

void RecordWriteForm::ReportLeftOut(const KString&)
{
    GetError().SetLastErrorID(KZemWriter::eEmbeddedOutOfSpace);
}

}  // namespace zemsdk_vq_infra
