#pragma once

// Thumbnails: as objects of their own, and inside the records of what they show.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemThumbnail;

namespace native {

/// The caller writes no record for a thumbnail of `eSizeNone`.
ZEMSDK_API void WriteThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordWriteForm& form);
ZEMSDK_API void ReadThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordReadForm& form);

/// The whole record "Thumbnail", into the open block. Nothing for null, or for `eSizeNone`. Without a form it
/// has no property block.
ZEMSDK_API void WriteEmbeddedThumbnail(KZem& file, KZemThumbnail* thumbnail, RecordWriteForm* form);
inline void WriteEmbeddedThumbnail(KZem& file, KZemThumbnail* thumbnail, RecordWriteForm& form)
{
    WriteEmbeddedThumbnail(file, thumbnail, &form);
}

/// That record as a new thumbnail, which belongs to no document and goes with the manager. Null when the open
/// block holds no picture.
ZEMSDK_API KZemThumbnail* ReadEmbeddedThumbnail(KZem& file, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
