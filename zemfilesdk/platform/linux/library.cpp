#include "zemfilesdk/platform/library.h"

#include <dlfcn.h>
#include <link.h>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Returns the start of the library or program that contains `address`, or null if there is none.
const void* FindLibraryStart(const void* address)
{
    Dl_info info{};
    return dladdr(address, &info) != 0 ? info.dli_fbase : nullptr;
}

}  // namespace

void* OpenLibrary(const std::string& name)
{
    constexpr int kFlags = RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE;
    const std::string path = NativePath(name);
    // For an empty name, `dlopen` would return the program itself.
    if (path.empty()) return nullptr;
    void* library = dlopen(path.c_str(), kFlags);
    if (library == nullptr && path.find('/') == std::string::npos) {
        library = dlopen(("./" + path).c_str(), kFlags);
    }
    return library;
}

void* FindSymbol(void* library, const std::string& name)
{
    if (library == nullptr || name.empty()) return nullptr;
    void* address = dlsym(library, name.c_str());
    if (address == nullptr) return nullptr;
    // Check which library defines the symbol, since `dlsym` also searches the libraries that `library` needs.
    // `l_ld` is an address inside `library`.
    link_map* map = nullptr;
    if (dlinfo(library, RTLD_DI_LINKMAP, &map) != 0) return nullptr;
    return FindLibraryStart(address) == FindLibraryStart(map->l_ld) ? address : nullptr;
}

bool CloseLibrary(void* library)
{
    return library != nullptr && dlclose(library) == 0;
}

}  // namespace zemsdk_vq_infra::platform
