/*
 * Replaces, creates and copies files in temporary folders and checks their content, metadata and
 * errors, partly with direct calls of the Windows API. A `FileReplacement` goes through `Begin`,
 * `Write` and `Commit`; before the last step, `GetNameToWrite` names the temporary file, which
 * some tests hold open, rename or imitate. The helpers at the top play the other program and
 * convert access lists to and from text. Where a test checks the reason for a failure, it reads
 * `errno` right after the call, before another call can change it.
 */
#include <atomic>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/replacement.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

#include <sddl.h>

using namespace zemsdk_vq_infra::platform;

namespace {

/// Opens a file as another program could do it.
Handle OpenForReading(const std::string& name, DWORD share)
{
    const std::wstring path = std::filesystem::u8path(name).wstring();
    return Handle(CreateFileW(path.c_str(), GENERIC_READ, share, nullptr, OPEN_EXISTING, 0, nullptr));
}

// One call reads at most 20 bytes, enough for the short texts here. If it fails, `size` is 0 and
// the result is empty.
std::string ReadAll(const Handle& file)
{
    char text[20];
    DWORD size = 0;
    ::ReadFile(file.Get(), text, sizeof text, &size, nullptr);
    return {text, size};
}

/// Returns the access control list of a file as text.
std::string GetAccessList(const std::string& name)
{
    const std::wstring path = std::filesystem::u8path(name).wstring();
    char descriptor[10000];
    DWORD size = 0;
    char* text = nullptr;
    if (!GetFileSecurityW(path.c_str(), DACL_SECURITY_INFORMATION, descriptor, sizeof descriptor, &size) ||
        !ConvertSecurityDescriptorToStringSecurityDescriptorA(descriptor, SDDL_REVISION_1,
                                                              DACL_SECURITY_INFORMATION, &text, nullptr)) {
        return "none";
    }
    const std::string list = text;
    LocalFree(text);
    return list;
}

/// Gives a file an access control list, which is described by `text`.
bool SetAccessList(const std::string& name, const char* text)
{
    const std::wstring path = std::filesystem::u8path(name).wstring();
    void* descriptor = nullptr;
    const bool isSet =
        ConvertStringSecurityDescriptorToSecurityDescriptorA(text, SDDL_REVISION_1, &descriptor, nullptr) &&
        SetFileSecurityW(path.c_str(), DACL_SECURITY_INFORMATION, descriptor);
    LocalFree(descriptor);
    return isSet;
}

}  // namespace

TEST(WindowsReplacement, FileThatAnotherProgramReadsIsReplacedOrKept)
{
    // What the other program allows, whether the file can then be replaced, and what the program then reads.
    const struct {
        DWORD share;
        bool isReplaced;
        const char* read;
    } cases[] = {
        {FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, true, "old"},
        {FILE_SHARE_READ | FILE_SHARE_WRITE, true, "new"},
        {FILE_SHARE_READ, false, "old"},
    };
    // With `FILE_SHARE_DELETE`, another file can take the name while the reader keeps the old one.
    // Without it, the reader sees "new" through its old handle, so the content was written into
    // the same file. If writing isn't shared either, nothing changes.
    for (const auto& c : cases) {
        const TemporaryFolder folder;
        const std::string name = folder.Write("a", "old");
        {
            const Handle reader = OpenForReading(name, c.share);
            EXPECT_EQ(ReplaceFile(name, "new"), c.isReplaced) << c.share;
            EXPECT_EQ(ReadAll(reader), c.read) << c.share;
        }
        EXPECT_EQ(folder.Read("a"), c.isReplaced ? "new" : "old") << c.share;
        const std::filesystem::directory_iterator entries(folder.Path());
        // Only "a" may be left, so no temporary file remains, even after the refused replacement.
        EXPECT_EQ(std::distance(begin(entries), end(entries)), 1) << c.share;
    }
}

TEST(WindowsReplacement, HostsAndOtherLibrariesCanWriteNewContentWithTheirOwnFunctions)
{
    const auto write = [](FILE* file) {
        return file != nullptr && std::fputs("new", file) >= 0 && std::fclose(file) == 0;
    };
    // A share mode of 0 works only if nobody has the file open for reading, writing or deleting,
    // so `ReplaceFileBy` can't keep such a handle during the call. `TRUNCATE_EXISTING` also needs
    // a file that exists already, even when the final name is new.
    const auto writeAlone = [](const std::string& name, DWORD creation) {
        const std::wstring path = std::filesystem::u8path(name).wstring();
        const Handle file(CreateFileW(path.c_str(), GENERIC_WRITE, 0, nullptr, creation, 0, nullptr));
        DWORD size = 0;
        return ::WriteFile(file.Get(), "new", 3, &size, nullptr) != 0;
    };
    using Write = std::function<bool(const std::string&)>;
    const std::pair<const char*, Write> cases[] = {
        {"fopen", [&](const std::string& name) { return write(std::fopen(name.c_str(), "wb")); }},
        // `fopen_s` doesn't share the file with others.
        {"fopen_s",
         [&](const std::string& name) {
             FILE* file = nullptr;
             return fopen_s(&file, name.c_str(), "wb") == 0 && write(file);
         }},
        {"std::ofstream",
         [](const std::string& name) {
             std::ofstream file(name);
             return bool(file << "new" << std::flush);
         }},
        {"CREATE_ALWAYS", [&](const std::string& name) { return writeAlone(name, CREATE_ALWAYS); }},
        {"TRUNCATE_EXISTING", [&](const std::string& name) { return writeAlone(name, TRUNCATE_EXISTING); }},
    };
    for (const auto& [function, writer] : cases) {
        const TemporaryFolder folder;
        folder.Write("old", "old");
        // The file "old" exists and "new" doesn't, so each writer has to replace one file and
        // create another.
        for (const char* name : {"old", "new"}) {
            EXPECT_TRUE(ReplaceFileBy(folder / name, writer)) << function;
            EXPECT_EQ(folder.Read(name), "new") << function;
        }
    }
}

TEST(WindowsReplacement, CommitWaitsForVirusScanner)
{
    const TemporaryFolder folder;
    FileReplacement file(folder / "a");
    ASSERT_TRUE(file.Begin() && file.Write("new"));
    // This handle doesn't share deletion, which also blocks renaming. `Commit` therefore has to
    // keep trying until the thread closes the handle after about 500 ms. The thread refers to
    // `scanner` itself, so it must be joined before `scanner` is destroyed.
    Handle scanner = OpenForReading(file.GetNameToWrite(), FILE_SHARE_READ);
    std::thread scan([&scanner] {
        Sleep(500);
        scanner.Reset(nullptr);
    });
    EXPECT_TRUE(file.Commit());
    scan.join();
    EXPECT_EQ(folder.Read("a"), "new");
}

TEST(WindowsReplacement, CommitFailsIfAnotherFileHasTakenNameOfTemporaryFile)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "old");
    {
        FileReplacement file(name);
        ASSERT_TRUE(file.Begin() && file.Write("new"));
        ASSERT_TRUE(RenameFile(file.GetNameToWrite(), folder / "b"));
        // The stream is a temporary object and closes the file at the end of this statement, so
        // `Commit` can't fail just because this stream is still open.
        std::ofstream(file.GetNameToWrite()) << "other";
        EXPECT_FALSE(file.Commit());
        EXPECT_EQ(errno, EACCES);
    }
    EXPECT_EQ(folder.Read("a"), "old");
}

TEST(WindowsReplacement, TemporaryFileHasPathThatOtherLibrariesCanOpen)
{
    // Many libraries support only paths with up to 259 characters.
    constexpr size_t kMaxLength = 259;
    const TemporaryFolder folder;
    // Fills the path up to exactly 259 characters: if `folder / ""` has 40, the name gets 219. A
    // temporary name that only appended something to this path would be too long, and `write`
    // would refuse it.
    const std::string name = folder / std::string(kMaxLength - (folder / "").size(), 'a');
    const auto write = [](const std::string& path) {
        return path.size() <= kMaxLength && std::ofstream(std::filesystem::u8path(path)) << "new";
    };
    EXPECT_TRUE(ReplaceFileBy(name, write));
    EXPECT_EQ(HasContent(name), true);
}

TEST(WindowsReplacement, ReplaceFileKeepsAttributesStreamsAndAccessList)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("a", "old");
    const std::wstring path = std::filesystem::u8path(name).wstring();
    // `P` protects the list from inheritance, so a new file that takes the place of the old one
    // can't get the same list just from the folder.
    ASSERT_TRUE(SetAccessList(name, "D:P(A;;FA;;;BA)(A;;FA;;;SY)(A;;FA;;;OW)"));
    const std::string list = GetAccessList(name);
    ASSERT_TRUE(SetFileAttributesW(path.c_str(), FILE_ATTRIBUTE_HIDDEN | FILE_ATTRIBUTE_SYSTEM));
    const DWORD attributes = GetFileAttributesW(path.c_str());
    DWORD features = 0;
    // The temporary handle is closed at the end of this statement, so it can't get in the way of
    // `ReplaceFile` below.
    GetVolumeInformationByHandleW(OpenForReading(name, FILE_SHARE_READ).Get(), nullptr, 0, nullptr, nullptr,
                                  &features, nullptr, 0);
    const bool hasStreams = (features & FILE_NAMED_STREAMS) != 0;
    if (hasStreams) std::ofstream(std::filesystem::u8path(name + ":note")) << "mine";
    EXPECT_TRUE(ReplaceFile(name, "new"));
    EXPECT_EQ(folder.Read("a"), "new");
    EXPECT_EQ(folder.Read("a:note"), hasStreams ? "mine" : "");
    EXPECT_EQ(GetAccessList(name), list);
    // Setting the attributes above cleared the archive bit. Windows sets it again for a file with
    // new content.
    EXPECT_EQ(GetFileAttributesW(path.c_str()), attributes | FILE_ATTRIBUTE_ARCHIVE);
}

TEST(WindowsReplacement, FilesThatCannotBeReplacedAreRefused)
{
    const TemporaryFolder folder;
    folder.Write("protected", "old");
    folder.Write("folder/a");
    const std::wstring path = std::filesystem::u8path(folder / "protected").wstring();
    ASSERT_TRUE(SetFileAttributesW(path.c_str(), FILE_ATTRIBUTE_READONLY));
    // "a:b" would be a hidden part of the file "a", and "NUL" is a device.
    const struct {
        const char* name;
        int reason;
    } cases[] = {{"protected", EACCES}, {"folder", EISDIR}, {"new/", EISDIR}, {"a:b", EINVAL}};
    for (const auto& c : cases) {
        EXPECT_FALSE(ReplaceFile(folder / c.name, "new"));
        EXPECT_EQ(errno, c.reason) << c.name;
    }
    EXPECT_FALSE(ReplaceFile("NUL", "new"));
    EXPECT_EQ(folder.Read("protected"), "old");
    // Writing to "a:b" would have created the file "a" as well.
    EXPECT_FALSE(folder.Has("a"));
    // `DeleteFile` refuses files that are read-only, so the attribute is cleared before `folder`
    // is destroyed.
    SetFileAttributesW(path.c_str(), FILE_ATTRIBUTE_NORMAL);
}

TEST(WindowsReplacement, FileReplacementReplacesSymbolicLinkInsteadOfItsTarget)
{
    constexpr DWORD kAllowUnprivileged = 0x2;
    // The target of the second link doesn't exist.
    const TemporaryFolder folder;
    folder.Write("home/notes", "mine");
    for (const wchar_t* target : {L"home\\notes", L"home\\nothing"}) {
        // In the second round, "link" is the regular file that the first round committed. It has
        // to go, because `CreateSymbolicLinkW` fails for a name that exists.
        std::filesystem::remove(folder / "link");
        const std::wstring path = std::filesystem::u8path(folder / "link").wstring();
        CreateSymbolicLinkW(path.c_str(), target, kAllowUnprivileged);
        // `GetFileAttributesW` looks at the link and not at its target, so the check also works
        // for the link that leads nowhere.
        if (GetFileAttributesW(path.c_str()) == INVALID_FILE_ATTRIBUTES)
            GTEST_SKIP() << "This user can't create symbolic links.";
        EXPECT_FALSE(CopyToNewFile(folder / "home/notes", folder / "link"));
        EXPECT_EQ(errno, EEXIST);
        FileReplacement link(folder / "link");
        EXPECT_FALSE(link.BeginInPlace());  // It would write to the target.
        EXPECT_TRUE(link.Begin() && link.Write("new") && link.Commit());
        EXPECT_EQ(GetFileAttributesW(path.c_str()) & FILE_ATTRIBUTE_REPARSE_POINT, 0u);
    }
    EXPECT_EQ(folder.Read("home/notes"), "mine");
    EXPECT_FALSE(folder.Has("home/nothing"));
}

TEST(WindowsReplacement, RemoveAbandonedDeletesOnlyTemporaryFilesOfThisMachineThatNobodyWrites)
{
    const TemporaryFolder folder;
    FileReplacement running(folder / "a");
    ASSERT_TRUE(running.Begin() && running.Write("new"));
    // A process that crashes leaves a file with such a name, but with another suffix.
    const std::string name = std::filesystem::u8path(running.GetNameToWrite()).filename().u8string();
    // The first 12 characters are "a." and the ten that are replaced by `#` here. Keeping the rest
    // gives a name that belongs to this machine but to no running replacement.
    const std::string abandoned = "a.##########" + name.substr(12);
    const std::string ofOtherMachine = "a.##########.zem-OTHER!.tmp";
    const std::string usersOwn = "a.0123456789.tmp";
    for (const std::string& file : {abandoned, ofOtherMachine, usersOwn}) folder.Write(file, "mine");
    RemoveAbandoned(folder / "a");
    EXPECT_FALSE(folder.Has(abandoned));
    EXPECT_TRUE(folder.Has(ofOtherMachine));
    EXPECT_TRUE(folder.Has(usersOwn));
    EXPECT_TRUE(running.Commit());
    EXPECT_EQ(folder.Read("a"), "new");
}

TEST(WindowsReplacement, NewMediaFileHasAccessListOfItsScene)
{
    // Only administrators and this user can read the scene.
    const TemporaryFolder folder;
    const std::string scene = folder.Write("scene");
    ASSERT_TRUE(SetAccessList(scene, "D:P(A;;FA;;;BA)(A;;FA;;;OW)"));
    const std::string name = folder / "media/wood.png";
    FileReplacement medium(name, {folder.Path(), scene});
    ASSERT_TRUE(medium.Begin() && medium.Write("picture") && medium.Commit());
    EXPECT_EQ(GetAccessList(name), GetAccessList(scene));
    // A file written directly into the same folder gets another list, which shows that the list of
    // `name` wasn't simply inherited from "media".
    EXPECT_NE(GetAccessList(name), GetAccessList(folder.Write("media/other")));
}

TEST(WindowsReplacement, CopyToNewFileSucceedsInOnlyOneOfSeveralThreads)
{
    const TemporaryFolder folder;
    // Each source repeats its own digit, so a copy with mixed or missing parts would differ from
    // the string expected below.
    for (const char* name : {"0", "1", "2", "3"}) folder.Write(name, std::string(10'000, *name));
    for (int round = 0; round < 20; ++round) {
        const std::string name = "copy" + std::to_string(round);
        std::atomic<char> winner = 0;
        std::atomic<int> losers = 0;
        std::vector<std::thread> threads;
        for (const char* source : {"0", "1", "2", "3"}) {
            // `source` is copied because each loop variable is gone before its thread has to end.
            // The other variables are declared outside this loop and outlive the calls of `join`.
            threads.emplace_back([&, source] {
                if (CopyToNewFile(folder / source, folder / name)) {
                    winner = *source;
                } else if (errno == EEXIST) {
                    // Each thread has its own `errno`, so the threads can't disturb each other
                    // here. A failure for another reason isn't counted and leaves `losers` below
                    // 3.
                    ++losers;
                }
            });
        }
        for (std::thread& thread : threads) thread.join();
        EXPECT_EQ(losers, 3);
        EXPECT_EQ(folder.Read(name), std::string(10'000, winner));
    }
}
