#include "zemfilesdk/platform/tiff.h"

#include <io.h>
#include <tiffio.h>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

::tiff* OpenTiff(const std::string& name, const char* mode)
{
    const int descriptor = OpenDescriptor(name, *mode == 'r' ? "rb" : "w+b");
    if (descriptor < 0) return nullptr;
    // On Windows, libtiff expects and closes a handle. The lower 32 bits of a handle are sufficient.
    Handle file = Duplicate(reinterpret_cast<HANDLE>(_get_osfhandle(descriptor)));
    _close(descriptor);
    if (!file.IsOpen()) return nullptr;
    TIFF* const result =
        TIFFFdOpen(static_cast<int>(reinterpret_cast<intptr_t>(file.Get())), name.c_str(), mode);
    if (result != nullptr) file.Release();
    return result;
}

}  // namespace zemsdk_vq_infra::platform
