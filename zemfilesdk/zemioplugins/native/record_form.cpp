#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

RecordForm::~RecordForm() = default;

}  // namespace zemsdk_vq_infra
