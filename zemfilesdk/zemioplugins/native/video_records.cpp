#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/zemioplugins/native/video_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kVersionWithOriginalFormat = 101;

}  // namespace

void WriteVideo(KZem& file, KZemVideo& video, RecordWriteForm& form)
{
    if (form.GetWrittenReference(video)) {
        form.WriteProperties(video);
        return;
    }
    file.FieldWriteS("Type", video.GetTypeName());

    KString fileName = video.GetFileName();
    if (fileName.IsEmpty() && !video.GetRelativeFileName().IsEmpty())
        fileName = file.GetFullFilePath(video.GetRelativeFileName());
    const KString relativeName = fileName.IsEmpty() ? "" : file.GetRelativeFilePath(fileName);
    // Readers take the file name from the properties.
    video.SetFileName(fileName);
    video.SetRelativeFileName(relativeName);

    form.WriteProperties(video);
    file.FieldWriteI("UseMipMap", video.ImageTextureGetMipMap());
    file.FieldWriteS("Filename", fileName);
    file.FieldWriteS("RelativeFilename", relativeName);
    // WAITS FOR `KZemImageConverter`: embedding, with "Version", the original format and name, and "Content".
}

void ReadVideo(KZem& file, KZemVideo& video, RecordReadForm& form)
{
    form.ReadProperties(video);
    if (const auto* original = KZemCheckedCast<KZemVideo>(video.GetReferenceTo())) {
        // The record has no relative name, and that of the original would lead to another image.
        const KString fileName = video.GetFileName();
        if (!fileName.IsEmpty() && fileName != original->GetFileName())
            video.SetRelativeFileName(file.GetRelativeFilePath(fileName));
        return;
    }

    video.ImageTextureSetMipMap(file.FieldReadB("UseMipMap", false));
    if (file.FieldReadI("Version", 0) >= kVersionWithOriginalFormat) {
        video.SetOriginalFormat(file.FieldReadB("OriginalFormat", false));
        video.SetOriginalFilename(file.FieldReadS("OriginalFilename", ""));
    }
    video.SetRelativeFileName(file.FieldReadS("RelativeFilename", ""));
    // WAITS FOR `KZemImageConverter`: extracting "Content", which changes both names.
}

}  // namespace zemsdk_vq_infra::native
