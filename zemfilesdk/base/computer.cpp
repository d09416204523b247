#include "zemfilesdk/base/computer.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

bool KLib_GetComputerName(char* buffer, int size)
{
    const std::string name = platform::GetHostName();
    const bool fits = !name.empty() && size > 0 && name.size() < size_t(size);
    std::snprintf(buffer, size_t(std::max(size, 0)), "%s", fits ? name.c_str() : "?");
    return fits;
}

bool KLib_GetOSVersion(char* buffer, int size)
{
    int major = 0, minor = 0;
    platform::GetSystemVersion(major, minor);
    std::snprintf(buffer, size_t(std::max(size, 0)), "%d.%2d", major, minor);
    return true;
}

int KLib_GetProcessorCount()
{
    return platform::GetProcessorCount();
}

}  // namespace zemsdk_vq_infra
