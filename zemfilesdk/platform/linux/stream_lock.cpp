#include "zemfilesdk/platform/stream_lock.h"

namespace zemsdk_vq_infra::platform {

StreamLock::StreamLock(FILE* stream) : mStream(stream)
{
    flockfile(stream);
}

StreamLock::~StreamLock()
{
    funlockfile(mStream);
}

int StreamLock::ReadCharacter()
{
    return getc_unlocked(mStream);
}

}  // namespace zemsdk_vq_infra::platform
