#include "zemfilesdk/zemioplugins/native/writer_native.h"

#include "zemfilesdk/io/stream_options_zem.h"
#include "zemfilesdk/zemioplugins/native/writer_state_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterNative::FileCreate(char* fileName)
{
    return GetState().FileCreate(fileName);
}

bool KZemWriterNative::FileClose()
{
    return GetState().FileClose();
}

bool KZemWriterNative::IsFileOpen()
{
    return GetState().mOwnFile != nullptr;
}

KZemStreamOptions* KZemWriterNative::GetWriteOptions()
{
    return GetWriteOptions(nullptr);
}

KZemStreamOptions* KZemWriterNative::GetWriteOptions(KZem*)
{
    return KZemStreamOptionsZemWriter::Create(&mManager, "");
}

}  // namespace zemsdk_vq_infra
