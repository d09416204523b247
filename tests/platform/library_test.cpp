#include "zemfilesdk/platform/library.h"

#include <dlfcn.h>
#include <zlib.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra::platform;

TEST(Library, FindSymbolFindsOnlySymbolsOfTheLibraryItself)
{
    void* library = OpenLibrary("libz.so.1");
    ASSERT_NE(library, nullptr);
    EXPECT_NE(FindSymbol(library, "zlibVersion"), nullptr);
    EXPECT_EQ(FindSymbol(library, "malloc"), nullptr);  // Defined by the C library, which zlib uses.
    EXPECT_EQ(FindSymbol(library, "noSuchSymbol"), nullptr);
    EXPECT_EQ(FindSymbol(library, ""), nullptr);
    EXPECT_TRUE(CloseLibrary(library));
    // `OpenLibrary` needs a name, and `CloseLibrary` needs a library.
    EXPECT_EQ(OpenLibrary(""), nullptr);
    EXPECT_FALSE(CloseLibrary(nullptr));
}

TEST(Library, OpenLibraryFindsLibraryInCurrentFolder)
{
    // Use a copy of zlib as the library. `dladdr` finds the file from which zlib was loaded.
    Dl_info info{};
    ASSERT_NE(dladdr(reinterpret_cast<void*>(&zlibVersion), &info), 0);
    const TemporaryFolder folder;
    std::filesystem::copy_file(info.dli_fname, folder / "own-plugin.so");
    const std::string before = GetCurrentFolder();
    ASSERT_TRUE(SetCurrentFolder(folder.Path()));
    void* library = OpenLibrary("own-plugin.so");
    EXPECT_TRUE(SetCurrentFolder(before));
    EXPECT_NE(FindSymbol(library, "zlibVersion"), nullptr);
    EXPECT_TRUE(CloseLibrary(library));
}
