// A shared library with a reader for two sub-formats. Its writer is incomplete: the function `CreateWriter`
// is missing.

#include "zemfilesdk/io/io_plugin_registry.h"

using namespace zemsdk_vq_infra;

extern "C" {

ZEMSDK_PLUGIN_API KZemReader* CreateReader(KZemSdkManager&, KZemImporter&, int, int)
{
    return nullptr;
}

ZEMSDK_PLUGIN_API void* GetInfoReader(KZemReader::KInfoRequest request, int)
{
    static const char* extensions[] = {"one", "two", nullptr};
    static const char* descriptions[] = {"First", "Second", nullptr};
    if (request == KZemReader::eInfoExtensions) return extensions;
    return request == KZemReader::eInfoDescriptions ? descriptions : nullptr;
}

ZEMSDK_PLUGIN_API void* GetInfoWriter(KZemReader::KInfoRequest request, int subID)
{
    return GetInfoReader(request, subID);
}
}
