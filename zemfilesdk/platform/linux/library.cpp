#include "zemfilesdk/platform/library.h"

#include <dlfcn.h>
#include <link.h>

#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::platform {

namespace {

#ifdef __GLIBC__
/// Whether `library` itself contains `address`.
///
/// Compares only pointers to glibc's entries for the libraries. If this function read the entries, the thread
/// sanitizer would report a data race, because it doesn't know about glibc's lock.
bool Contains(void* library, const void* address)
{
    link_map* wanted = nullptr;
    link_map* found = nullptr;
    Dl_info info{};
    return dlinfo(library, RTLD_DI_LINKMAP, &wanted) == 0 &&
           dladdr1(address, &info, reinterpret_cast<void**>(&found), RTLD_DL_LINKMAP) != 0 && found == wanted;
}
#else
/// Whether `library` itself contains `address`. For musl, the C library of Alpine Linux, which has no
/// `dladdr1`.
bool Contains(void* library, const void* address)
{
    link_map* map = nullptr;
    Dl_info wanted{};
    Dl_info found{};
    // `l_ld` is an address inside `library`.
    return dlinfo(library, RTLD_DI_LINKMAP, &map) == 0 && dladdr(map->l_ld, &wanted) != 0 &&
           dladdr(address, &found) != 0 && found.dli_fbase == wanted.dli_fbase;
}
#endif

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
    // `dlsym` also searches the libraries that `library` needs.
    return address != nullptr && Contains(library, address) ? address : nullptr;
}

bool CloseLibrary(void* library)
{
    return library != nullptr && dlclose(library) == 0;
}

}  // namespace zemsdk_vq_infra::platform
