#include "zemfilesdk/platform/library.h"

#include "tests/temporary_folder.h"

#include "zemfilesdk/platform/windows/api_p.h"

using namespace zemsdk_vq_infra::platform;

namespace {

std::filesystem::path FindFile(void* library)
{
    wchar_t path[MAX_PATH] = {};
    GetModuleFileNameW(static_cast<HMODULE>(library), path, MAX_PATH);
    return path;
}

}  // namespace

TEST(WindowsLibrary, OpenLibrarySearchesFoldersInPathInOrder)
{
    // The folders remain: files of libraries that are in memory can't be deleted.
    const TemporaryFolder folder;
    const std::filesystem::path base = std::filesystem::u8path(folder.Path()).make_preferred();
    const std::filesystem::path library = FindFile(OpenLibrary("version.dll"));
    for (const char* name : {"first", "second"}) {
        std::filesystem::create_directory(base / name);
        std::filesystem::copy_file(library, base / name / "in-path.dll");
    }
    const std::wstring before = _wgetenv(L"PATH");
    const std::wstring own = (base / "first").wstring() + L";" + (base / "second").wstring();
    SetEnvironmentVariableW(L"PATH", (before + L";" + own).c_str());
    void* found = OpenLibrary("in-path.dll");
    SetEnvironmentVariableW(L"PATH", before.c_str());
    EXPECT_EQ(FindFile(found), base / "first" / "in-path.dll");
}
