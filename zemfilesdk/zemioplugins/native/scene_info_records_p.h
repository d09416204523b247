#pragma once

// The record "SceneInfo": what a user tells about a document.

#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocumentInfo;

namespace native {

/// The whole record, into the open block. Without a form it has no property blocks.
ZEMSDK_API void WriteSceneInfo(KZem& file, KZemDocumentInfo& info, RecordWriteForm* form);
inline void WriteSceneInfo(KZem& file, KZemDocumentInfo& info, RecordWriteForm& form)
{
    WriteSceneInfo(file, info, &form);
}

/// The open block of the record as new information, which the caller owns. Null for another type than
/// "UserData".
ZEMSDK_API KZemDocumentInfo* ReadSceneInfo(KZem& file, const char* type, RecordReadForm& form);
/// The same from the next such record; null also when there is none.
ZEMSDK_API KZemDocumentInfo* ReadSceneInfoRecord(KZem& file, RecordReadForm& form);

}  // namespace native
}  // namespace zemsdk_vq_infra
