#include "zemfilesdk/base/library.h"

#include "zemfilesdk/platform/library.h"

namespace zemsdk_vq_infra {

void* KLibraryOpen(const char* fileName)
{
    return fileName != nullptr ? platform::OpenLibrary(fileName) : nullptr;
}

void* KLibraryGetProc(void* library, const char* symbol)
{
    return symbol != nullptr ? platform::FindSymbol(library, symbol) : nullptr;
}

bool KLibraryClose(void* library)
{
    return platform::CloseLibrary(library);
}

}  // namespace zemsdk_vq_infra
