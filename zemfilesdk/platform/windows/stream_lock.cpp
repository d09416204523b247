/*
 * Holds the C runtime's lock on a stream for the object's lifetime, so reads needn't lock again.
 */
#include "zemfilesdk/platform/stream_lock.h"

namespace zemsdk_vq_infra::platform {

StreamLock::StreamLock(FILE* stream) : mStream(stream)
{
    _lock_file(stream);
}

StreamLock::~StreamLock()
{
    _unlock_file(mStream);
}

int StreamLock::ReadCharacter()
{
    return _fgetc_nolock(mStream);
}

}  // namespace zemsdk_vq_infra::platform
