#pragma once

// Reads and writes the record "SceneInfo", which contains the title, the author and other information about a
// document.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocumentInfo;

namespace native {

/// Writes the record "SceneInfo" to the open block. If `form` is null, the record has no property blocks.
ZEMSDK_API void WriteSceneInfo(KZem& file, KZemDocumentInfo& info, RecordWriteForm* form);
inline void WriteSceneInfo(KZem& file, KZemDocumentInfo& info, RecordWriteForm& form)
{
    WriteSceneInfo(file, info, &form);
}

/// Reads the open block of a "SceneInfo" record into a new object, which the caller owns. Returns null if
/// `type`, the type of the record, isn't "UserData".
ZEMSDK_API KZemDocumentInfo* ReadSceneInfo(KZem& file, const char* type, RecordReadForm& form);
/// Reads the next "SceneInfo" record into a new object, which the caller owns. Returns null if there is no
/// such record, or if its type isn't "UserData".
ZEMSDK_API KZemDocumentInfo* ReadSceneInfoRecord(KZem& file, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
