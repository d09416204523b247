#include "tests/system/special_files.h"

#include <filesystem>
#include <system_error>

#include <windows.h>

#include <aclapi.h>
#include <sddl.h>

#include "tests/temporary_folder.h"

namespace fs = std::filesystem;

struct OrdinaryUser::State {};

namespace {

bool TryToMakeLink(const std::string& target, const std::string& link)
{
    const fs::path path = fs::u8path(link);
    fs::path native = fs::u8path(target);
    native.make_preferred();
    DWORD flags = SYMBOLIC_LINK_FLAG_ALLOW_UNPRIVILEGED_CREATE;
    if (fs::is_directory(path.parent_path() / native)) flags |= SYMBOLIC_LINK_FLAG_DIRECTORY;
    // Wine reports success, although it doesn't create the link.
    return CreateSymbolicLinkW(path.c_str(), native.c_str(), flags) &&
           GetFileAttributesW(path.c_str()) != INVALID_FILE_ATTRIBUTES;
}

}  // namespace

bool CanMakeLinks()
{
    static const bool can = [] {
        const TemporaryFolder folder;
        return TryToMakeLink("target", folder / "link");
    }();
    return can;
}

void MakeLink(const std::string& target, const std::string& link)
{
    if (!TryToMakeLink(target, link)) throw std::runtime_error("Unable to create the link " + link);
}

bool MakePipe(const std::string&)
{
    return false;
}

/// Replaces the list of access rights. `list` is in the security descriptor definition language.
static void SetAccess(const std::string& name, const wchar_t* list)
{
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    ConvertStringSecurityDescriptorToSecurityDescriptorW(list, SDDL_REVISION_1, &descriptor, nullptr);
    SetFileSecurityW(fs::u8path(name).c_str(),
                     DACL_SECURITY_INFORMATION | PROTECTED_DACL_SECURITY_INFORMATION, descriptor);
    LocalFree(descriptor);
}

void MakePrivate(const std::string& name)
{
    PSID owner = nullptr;
    wchar_t* user = nullptr;
    PSECURITY_DESCRIPTOR found = nullptr;
    GetNamedSecurityInfoW(fs::u8path(name).c_str(), SE_FILE_OBJECT, OWNER_SECURITY_INFORMATION, &owner,
                          nullptr, nullptr, nullptr, &found);
    ConvertSidToStringSidW(owner, &user);
    // Gives all rights (FA) to the owner, and doesn't inherit others from the folder (P).
    SetAccess(name, (std::wstring(L"D:P(A;;FA;;;") + user + L")").c_str());
    LocalFree(user);
    LocalFree(found);
}

void MakePublic(const std::string& name)
{
    SetAccess(name, L"D:P(A;;FA;;;WD)");  // WD means everybody.
}

bool IsPrivate(const std::string& name)
{
    PACL list = nullptr;
    PSID owner = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    GetNamedSecurityInfoW(fs::u8path(name).c_str(), SE_FILE_OBJECT,
                          OWNER_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION, &owner, nullptr, &list,
                          nullptr, &descriptor);
    bool isPrivate = list != nullptr;
    for (DWORD i = 0; isPrivate && i < list->AceCount; ++i) {
        void* entry = nullptr;
        GetAce(list, i, &entry);
        PSID user = &static_cast<ACCESS_ALLOWED_ACE*>(entry)->SidStart;
        isPrivate = EqualSid(user, owner) || IsWellKnownSid(user, WinCreatorOwnerRightsSid) ||
                    IsWellKnownSid(user, WinLocalSystemSid) ||
                    IsWellKnownSid(user, WinBuiltinAdministratorsSid);
    }
    LocalFree(descriptor);
    return isPrivate;
}

const char* GetNullDevice()
{
    return "NUL";
}

EndlessFile::EndlessFile() : mName("\\\\.\\pipe\\zemfilesdk-test-" + std::to_string(GetCurrentProcessId()))
{
    mPipe = CreateNamedPipeW(fs::path(mName).c_str(), PIPE_ACCESS_OUTBOUND, PIPE_TYPE_BYTE | PIPE_WAIT,
                             PIPE_UNLIMITED_INSTANCES, 0, 0, 0, nullptr);
}

EndlessFile::~EndlessFile()
{
    CloseHandle(mPipe);
}

UnreadableFile::UnreadableFile(const std::string& name) : mName(name)
{
    // Nobody else can open the file as long as it is open here.
    mFile = CreateFileW(fs::u8path(name).c_str(), GENERIC_READ, 0, nullptr, OPEN_EXISTING, 0, nullptr);
}

UnreadableFile::~UnreadableFile()
{
    CloseHandle(mFile);
}

OrdinaryUser::OrdinaryUser(const std::string&) {}

OrdinaryUser::~OrdinaryUser() = default;
