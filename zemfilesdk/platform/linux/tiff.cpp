#include "zemfilesdk/platform/tiff.h"

#include <tiffio.h>
#include <unistd.h>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

::tiff* OpenTiff(const std::string& name, const char* mode)
{
    if (*mode == 'r') return TIFFOpen(name.c_str(), mode);
    const int file = OpenDescriptor(name, "w+b");
    TIFF* const result = file >= 0 ? TIFFFdOpen(file, name.c_str(), mode) : nullptr;
    if (result == nullptr && file >= 0) close(file);
    return result;
}

}  // namespace zemsdk_vq_infra::platform
