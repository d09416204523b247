#include "zemfilesdk/shading/images/thumbnail.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kThumbnailVersion = 100;
constexpr int kRawEncoding = 0;
constexpr int kMaxSide = 4096;

bool ShowsTheSame(const KZemThumbnail& thumbnail, const KZemThumbnail* other)
{
    if (!other || other->GetDataFormat() != thumbnail.GetDataFormat() ||
        other->GetSize() != thumbnail.GetSize())
        return false;
    const unsigned char* bytes = thumbnail.GetThumbnailImage();
    const unsigned char* others = other->GetThumbnailImage();
    return std::equal(bytes, bytes + thumbnail.GetSizeInBytes(), others, others + other->GetSizeInBytes());
}

void WriteImage(KZem& file, const KZemThumbnail& thumbnail, RecordWriteForm* form)
{
    file.FieldWriteI("Format", thumbnail.GetDataFormat());
    file.FieldWriteI("Size", thumbnail.GetSize());
    file.FieldWriteI("ImageEncoding", kRawEncoding);
    const unsigned char* bytes = thumbnail.GetThumbnailImage();
    if (form) {
        WriteNumberRecord(file, *form, "ImageData", bytes, int(thumbnail.GetSizeInBytes()));
        return;
    }
    const KWriteRecord record(file, "ImageData");
    std::for_each(bytes, bytes + thumbnail.GetSizeInBytes(), [&](int byte) { file.FieldWriteI(byte); });
}

bool IsSide(int length)
{
    return length >= 1 && length <= kMaxSide;
}

/// Reads the image. Call this after reading the properties, which contain the width and height of images with
/// a custom size.
///
/// A reference clone with the same image as its original has no record "Size", and keeps the image that was
/// copied from the original.
void ReadImage(KZem& file, KZemThumbnail& thumbnail)
{
    thumbnail.SetDataFormat(KZemThumbnail::EDataFormat(file.FieldReadI("Format", thumbnail.GetDataFormat())));
    if (const KReadRecord record{file, "Size"}) {
        const auto size = KZemThumbnail::EImageSize(file.FieldReadI());
        const bool hasSides = IsSide(thumbnail.CustomWidth.Get()) && IsSide(thumbnail.CustomHeight.Get());
        thumbnail.SetSize(size != KZemThumbnail::eSizeCustom || hasSides ? size : KZemThumbnail::eSizeNone);
    } else {
        return;
    }
    if (const KReadRecord record{file, "ImageData"}) {
        // Copy only the bytes that the file contains. The rest of the image is already 0, and uses no memory
        // until it is written to. So a damaged file with a huge image size can't use up the memory.
        const auto bytes = ReadNumbers<unsigned char>(file);
        std::copy_n(bytes.begin(), std::min(bytes.mCount, int(thumbnail.GetSizeInBytes())),
                    thumbnail.GetThumbnailImage());
    }
}

}  // namespace

void WriteThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordWriteForm& form)
{
    file.FieldWriteI("Version", kThumbnailVersion);
    if (!ShowsTheSame(thumbnail, KZemCheckedCast<KZemThumbnail>(form.GetWrittenReference(thumbnail))))
        WriteImage(file, thumbnail, &form);
    form.WriteProperties(thumbnail);
}

void ReadThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordReadForm& form)
{
    form.ReadProperties(thumbnail);
    ReadImage(file, thumbnail);
}

void WriteEmbeddedThumbnail(KZem& file, KZemThumbnail* thumbnail, RecordWriteForm* form)
{
    if (!thumbnail || thumbnail->GetSize() == KZemThumbnail::eSizeNone) return;
    const KWriteBlock block(file, "Thumbnail");
    file.FieldWriteI("Version", kThumbnailVersion);
    WriteImage(file, *thumbnail, form);
    if (form) form->WriteProperties(*thumbnail);
}

KZemThumbnail* ReadEmbeddedThumbnail(KZem& file, RecordReadForm& form)
{
    const KReadBlock block(file, "Thumbnail");
    if (!block || file.FieldReadI("ImageEncoding", kRawEncoding) != kRawEncoding) return nullptr;
    KZemThumbnail* thumbnail = KZemThumbnail::Create(&form.GetManager(), "");
    if (!thumbnail) return nullptr;
    ReadThumbnail(file, *thumbnail, form);
    if (thumbnail->GetSize() != KZemThumbnail::eSizeNone) return thumbnail;
    thumbnail->Destroy();
    return nullptr;
}

}  // namespace zemsdk_vq_infra::native
