#include "zemfilesdk/platform/library.h"

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

#ifdef _WIN32
#include "zemfilesdk/platform/windows/api_p.h"
#else
#include <dlfcn.h>
#endif

using namespace zemsdk_vq_infra::platform;

namespace {

// `kLibrary` is a library of the system. It exports `kSymbol`, and uses `kNeededSymbol` of another library.
#ifdef _WIN32
constexpr char kLibrary[] = "version.dll";
constexpr char kSymbol[] = "VerQueryValueW";
constexpr char kNeededSymbol[] = "HeapAlloc";

std::filesystem::path FindFile(void* library)
{
    wchar_t path[MAX_PATH] = {};
    GetModuleFileNameW(static_cast<HMODULE>(library), path, MAX_PATH);
    return path;
}
#else
constexpr char kLibrary[] = "libz.so.1";
constexpr char kSymbol[] = "zlibVersion";
constexpr char kNeededSymbol[] = "malloc";

std::filesystem::path FindFile(void* library)
{
    Dl_info info{};
    dladdr(FindSymbol(library, kSymbol), &info);
    return info.dli_fname;
}
#endif

}  // namespace

TEST(Library, FindSymbolFindsOnlySymbolsOfTheLibraryItself)
{
    void* library = OpenLibrary(kLibrary);
    ASSERT_NE(library, nullptr);
    EXPECT_NE(FindSymbol(library, kSymbol), nullptr);
    EXPECT_EQ(FindSymbol(library, kNeededSymbol), nullptr);
    EXPECT_EQ(FindSymbol(library, "noSuchSymbol"), nullptr);
    EXPECT_EQ(FindSymbol(library, ""), nullptr);
    EXPECT_TRUE(CloseLibrary(library));
    // `OpenLibrary` needs a name, and `CloseLibrary` needs a library.
    EXPECT_EQ(OpenLibrary(""), nullptr);
    EXPECT_FALSE(CloseLibrary(nullptr));
}

TEST(Library, OpenLibraryFindsLibraryInCurrentFolder)
{
    // On Windows, the copy remains in the folder: files of libraries that are in memory can't be deleted.
    const TemporaryFolder folder;
    std::filesystem::copy_file(FindFile(OpenLibrary(kLibrary)), folder / "own-plugin.so");
    const std::string before = GetCurrentFolder();
    ASSERT_TRUE(SetCurrentFolder(folder.Path()));
    void* library = OpenLibrary("own-plugin.so");
    EXPECT_TRUE(SetCurrentFolder(before));
    EXPECT_NE(FindSymbol(library, kSymbol), nullptr);
    EXPECT_TRUE(CloseLibrary(library));
}
