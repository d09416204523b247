// Tests of files that need attributes, devices and access rights of Windows.

#include <cerrno>
#include <cstdlib>
#include <fstream>
#include <string>
#include <vector>

#include <io.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"

#include "zemfilesdk/platform/windows/api_p.h"

using namespace zemsdk_vq_infra;

namespace {

void SetAttributes(const std::string& name, DWORD attributes)
{
    ASSERT_TRUE(SetFileAttributesA(name.c_str(), attributes)) << name;
}

bool IsInherited(FILE* file)
{
    DWORD flags = 0;
    GetHandleInformation(reinterpret_cast<HANDLE>(_get_osfhandle(_fileno(file))), &flags);
    return (flags & HANDLE_FLAG_INHERIT) != 0;
}

}  // namespace

TEST(WindowsFiles, OtherProgramsCanRenameAndDeleteOpenFile)
{
    const TemporaryFolder folder;
    folder.Write("a", "content");
    FILE* const file = platform::OpenFile(folder / "a", "r+b");
    ASSERT_NE(file, nullptr);
    EXPECT_FALSE(IsInherited(file));
    EXPECT_TRUE(platform::IsSameFile(file, folder / "A"));
    EXPECT_TRUE(MoveFileA((folder / "a").c_str(), (folder / "b").c_str()));
    EXPECT_TRUE(platform::DeleteFile(folder / "b"));
    EXPECT_FALSE(folder.Has("b"));  // The name is free although the file is still open.
    platform::DropUnwritten(file);
    EXPECT_FALSE(IsInherited(file));
    std::fclose(file);
}

TEST(WindowsFiles, OpeningAndDeletingFailWhileOtherProgramDoesntShareFile)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "content");
    const HANDLE other = CreateFileA(name.c_str(), GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr);
    ASSERT_NE(other, INVALID_HANDLE_VALUE);
    EXPECT_EQ(platform::OpenFile(name, "rb"), nullptr);
    EXPECT_EQ(errno, EACCES);
    EXPECT_FALSE(platform::DeleteFile(name));
    EXPECT_EQ(errno, EACCES);
    EXPECT_FALSE(platform::DeleteFolder(folder.Path(), true));
    CloseHandle(other);
    EXPECT_EQ(folder.Read("a"), "content");
}

TEST(WindowsFiles, ReadOnlyFilesAndFoldersCanBeDeleted)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a/b/c");
    SetAttributes(name, FILE_ATTRIBUTE_READONLY);
    platform::FileStatus status;
    EXPECT_TRUE(platform::GetStatus(name, status) && status.isReadOnly);
    EXPECT_TRUE(platform::DeleteFile(name));
    EXPECT_FALSE(folder.Has("a/b/c"));

    SetAttributes(folder.Write("a/b/d"), FILE_ATTRIBUTE_READONLY);
    SetAttributes(folder / "a/b", FILE_ATTRIBUTE_READONLY);
    // For folders, the attribute has another meaning.
    EXPECT_TRUE(platform::GetStatus(folder / "a/b", status) && !status.isReadOnly);
    EXPECT_TRUE(platform::DeleteFolder(folder / "a", true));
    EXPECT_FALSE(folder.Has("a"));
}

TEST(WindowsFiles, ReadOnlyAttributeProtectsFilesButNotFolders)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a/b", "old");
    SetAttributes(name, FILE_ATTRIBUTE_READONLY);
    if (std::ofstream(name, std::ios::app)) GTEST_SKIP() << "Wine lets root write to protected files.";
    EXPECT_FALSE(platform::IsWritable(name));
    EXPECT_EQ(platform::OpenFile(name, "wb"), nullptr);
    EXPECT_EQ(errno, EACCES);
    EXPECT_EQ(folder.Read("a/b"), "old");
    // Waiting for the disk needs the right to write, but the file stays protected.
    EXPECT_TRUE(platform::SyncFile(name));
    EXPECT_FALSE(platform::IsWritable(name));
    SetAttributes(folder / "a", FILE_ATTRIBUTE_READONLY);
    EXPECT_TRUE(platform::IsWritable(folder / "a"));
}

TEST(WindowsFiles, HiddenFilesStayHiddenWhenOverwritten)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "old content");
    EXPECT_FALSE(platform::IsHidden(name));
    SetAttributes(name, FILE_ATTRIBUTE_HIDDEN);
    FILE* const file = platform::OpenFile(name, "wb");
    ASSERT_NE(file, nullptr);
    std::fputs("new", file);
    std::fclose(file);
    EXPECT_EQ(folder.Read("a"), "new");
    EXPECT_TRUE(platform::IsHidden(name));
}

TEST(WindowsFiles, OpenFileInsideRejectsNamesWithSpecialMeaning)
{
    const TemporaryFolder folder;
    for (const char* name : {"NUL", "sub/con", "COM1", "a:b", "C:/a", "a.", "a ", "a./b", ""}) {
        errno = 0;
        EXPECT_EQ(platform::OpenFileInside(folder.Path(), name, "wb"), nullptr) << name;
        EXPECT_EQ(errno, EINVAL) << name;
    }
    std::vector<platform::FolderEntry> entries;
    platform::ListFolder(folder.Path(), "*", entries);
    EXPECT_EQ(entries.size(), 2u);  // Only "." and "..".
}

TEST(WindowsFiles, DeleteFolderRefusesRootsOfDrivesAndShares)
{
    // The letter of a drive can lead to an ordinary folder, so nothing else is deleted if `DeleteFolder` has
    // a bug.
    const TemporaryFolder folder;
    const std::string file = folder.Write("kept");
    std::string target = folder.Path();
    for (char& letter : target) letter = letter == '/' ? '\\' : letter;
    ASSERT_TRUE(DefineDosDeviceA(0, "Q:", target.c_str()));
    for (const char* name :
         {"Q:/", "Q:", "Q:\\", "Q:/a/..", "//?/Q:/", "//server/share/", "\\\\server\\share"}) {
        errno = 0;
        EXPECT_FALSE(platform::DeleteFolder(name, true)) << name;
        EXPECT_EQ(errno, EINVAL) << name;
    }
    DefineDosDeviceA(DDD_REMOVE_DEFINITION, "Q:", nullptr);
    EXPECT_TRUE(folder.Has("kept"));
}

TEST(WindowsFiles, JunctionsAreFollowedButNotWhenDeleting)
{
    const TemporaryFolder folder;
    folder.Write("outside/kept", "kept");
    folder.Write("doomed/a");
    const auto makeJunction = [&folder](const std::string& name) {
        std::string command = "mklink /J \"" + folder / name + "\" \"" + folder / "outside" + "\" >NUL 2>&1";
        for (char& letter : command) letter = letter == '/' ? '\\' : letter;
        command.replace(command.find("\\J"), 2, "/J");
        return std::system(command.c_str()) == 0 && folder.Has(name);
    };
    if (!makeJunction("doomed/link") || !makeJunction("link")) GTEST_SKIP() << "Can't create junctions.";
    std::string target;
    EXPECT_TRUE(platform::ReadLink(folder / "link", target));
    EXPECT_TRUE(platform::IsSameFile(target, folder / "outside"));
    EXPECT_TRUE(platform::IsSameFile(platform::FollowLink(folder / "link"), folder / "outside"));
    EXPECT_FALSE(platform::ReadLink(folder / "outside", target));
    EXPECT_EQ(platform::OpenFileInside(folder.Path(), "link/new", "wb"), nullptr);
    EXPECT_TRUE(platform::DeleteFolder(folder / "doomed", true));
    EXPECT_TRUE(platform::DeleteFolder(folder / "link/", true));
    EXPECT_FALSE(folder.Has("link"));
    EXPECT_EQ(folder.Read("outside/kept"), "kept");
}

TEST(WindowsFiles, GetPrivateFolderRejectsFolderThatOthersCanRead)
{
    const TemporaryFolder folder;
    const std::string own = platform::GetPrivateFolder(folder.Path());
    EXPECT_EQ(own.compare(0, folder.Path().size(), platform::NativePath(folder.Path())), 0);
    EXPECT_EQ(platform::GetPrivateFolder(folder.Path()), own);
    ASSERT_TRUE(platform::DeleteFolder(own, true));

    // Give everybody the right to read.
    std::string command = "icacls \"" + own.substr(0, own.size() - 1) + "\" /grant *S-1-1-0:R >NUL 2>&1";
    ASSERT_TRUE(platform::MakeFolder(own));
    std::system(command.c_str());
    EXPECT_EQ(platform::GetPrivateFolder(folder.Path()), "");
}
