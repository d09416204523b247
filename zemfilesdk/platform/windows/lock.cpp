#include "zemfilesdk/platform/lock.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

static CRITICAL_SECTION* GetSection(unsigned char* bytes)
{
    return reinterpret_cast<CRITICAL_SECTION*>(bytes);
}

Lock::Lock()
{
    static_assert(sizeof(CRITICAL_SECTION) == kSectionSize);
    InitializeCriticalSection(GetSection(mSection));
}

Lock::~Lock()
{
    DeleteCriticalSection(GetSection(mSection));
}

void Lock::lock()
{
    EnterCriticalSection(GetSection(mSection));
}

void Lock::unlock()
{
    LeaveCriticalSection(GetSection(mSection));
}

}  // namespace zemsdk_vq_infra::platform
