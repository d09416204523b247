#include "tests/fileio/hostile.h"

/// Opens whatever it is given as a scene file and reads all there is.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    zemsdk_vq_infra::ReadAll(std::string(reinterpret_cast<const char*>(data), size));
    return 0;
}
