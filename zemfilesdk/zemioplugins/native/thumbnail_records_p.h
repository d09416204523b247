#pragma once

// Reads and writes thumbnails, either as separate objects or inside the records of scenes, takes and
// animation stacks.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemThumbnail;

namespace native {

/// Writes the content of a thumbnail's record. Don't create a record if the thumbnail's size is `eSizeNone`.
ZEMSDK_API void WriteThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordWriteForm& form);
ZEMSDK_API void ReadThumbnail(KZem& file, KZemThumbnail& thumbnail, RecordReadForm& form);

/// Writes the record "Thumbnail" into the open block. Writes nothing if the thumbnail is null or has the size
/// `eSizeNone`. If `form` is null, leaves out the properties of the thumbnail.
ZEMSDK_API void WriteEmbeddedThumbnail(KZem& file, KZemThumbnail* thumbnail, RecordWriteForm* form);
inline void WriteEmbeddedThumbnail(KZem& file, KZemThumbnail* thumbnail, RecordWriteForm& form)
{
    WriteEmbeddedThumbnail(file, thumbnail, &form);
}

/// Reads the record "Thumbnail" of the open block, and returns a new thumbnail. Returns null if there is no
/// image. The thumbnail belongs to no document, and is destroyed with the SDK manager.
ZEMSDK_API KZemThumbnail* ReadEmbeddedThumbnail(KZem& file, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
