/*
 * Supplies the fallback behavior for forms that don't override these functions.
 */
#include "zemfilesdk/zemioplugins/native/record_form.h"

#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/base/error.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

RecordForm::~RecordForm() = default;

KString RecordWriteForm::GetScenePath() const
{
    return KString();
}

void RecordWriteForm::ReportLeftOut(const KString&)
{
    // The path is dropped here, so only the error id remains.
    GetError().SetLastErrorID(KZemWriter::eEmbeddedOutOfSpace);
}

native::KCameraCuts RecordWriteForm::GetCuts(const KZemCameraSwitcher& switcher) const
{
    native::KCameraCuts cuts;
    // The number 0 leaves the index unknown, so cameras with equal names can't be told apart.
    for (unsigned int i = 0; i < switcher.GetCameraNameCount(); ++i)
        cuts.mCameras.push_back({switcher.GetCameraName(i), 0});
    return cuts;
}

// Discards the cuts, so a form that needs them later must override this.
void RecordReadForm::NoteCuts(KZemCameraSwitcher&, native::KCameraCuts) {}

}  // namespace zemsdk_vq_infra
