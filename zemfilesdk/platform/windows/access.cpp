#include "zemfilesdk/platform/windows/access_p.h"

#include <new>

#include "zemfilesdk/platform/windows/api_p.h"

#include <aclapi.h>
#include <sddl.h>

namespace zemsdk_vq_infra::platform {

namespace {

/// The identifier of the user for whom this thread works.
class User {
public:
    User()
    {
        DWORD size = 0;
        if (!GetTokenInformation(GetCurrentThreadEffectiveToken(), TokenUser, &mData, sizeof mData, &size))
            mData.user.User.Sid = nullptr;
    }
    PSID Get() const { return mData.user.User.Sid; }

private:
    union {
        TOKEN_USER user;
        char bytes[sizeof(TOKEN_USER) + SECURITY_MAX_SID_SIZE];
    } mData{};
};

}  // namespace

struct PrivateAccess::State {
    SECURITY_ATTRIBUTES attributes{};
};

std::string GetUserId()
{
    wchar_t* text = nullptr;
    const User user;
    if (user.Get() == nullptr || !ConvertSidToStringSidW(user.Get(), &text)) return {};
    const std::string id = ToUtf8(text);
    LocalFree(text);
    return id;
}

PrivateAccess::PrivateAccess() : mState(std::make_unique<State>())
{
    // The owner is this user. The list of access rights isn't inherited from the folder (P). It gives all
    // rights (FA) to the system (SY), to administrators (BA) and to this user, also for files that are
    // created in a new folder (OICI).
    const std::wstring id = ToWide(GetUserId());
    const std::wstring text = L"O:" + id + L"D:P(A;OICI;FA;;;SY)(A;OICI;FA;;;BA)(A;OICI;FA;;;" + id + L")";
    mState->attributes.nLength = sizeof mState->attributes;
    // Without a descriptor, everybody could get access. The conversion fails only if there is no memory.
    if (!ConvertStringSecurityDescriptorToSecurityDescriptorW(
            text.c_str(), SDDL_REVISION_1, &mState->attributes.lpSecurityDescriptor, nullptr)) {
        throw std::bad_alloc();
    }
}

PrivateAccess::~PrivateAccess()
{
    LocalFree(mState->attributes.lpSecurityDescriptor);
}

_SECURITY_ATTRIBUTES* PrivateAccess::Get() const
{
    return &mState->attributes;
}

bool IsPrivate(const Handle& file)
{
    const User user;
    PSID owner = nullptr;
    PACL list = nullptr;
    PSECURITY_DESCRIPTOR descriptor = nullptr;
    if (GetSecurityInfo(file.Get(), SE_FILE_OBJECT, OWNER_SECURITY_INFORMATION | DACL_SECURITY_INFORMATION,
                        &owner, nullptr, &list, nullptr, &descriptor) != ERROR_SUCCESS) {
        return false;
    }
    // Without a list, everybody has access.
    bool isPrivate =
        user.Get() != nullptr && owner != nullptr && EqualSid(owner, user.Get()) && list != nullptr;
    for (DWORD i = 0; isPrivate && i < list->AceCount; ++i) {
        void* entry = nullptr;
        if (!GetAce(list, i, &entry)) {
            isPrivate = false;
            break;
        }
        if (static_cast<ACE_HEADER*>(entry)->AceType == ACCESS_DENIED_ACE_TYPE) continue;
        PSID who = &static_cast<ACCESS_ALLOWED_ACE*>(entry)->SidStart;
        isPrivate = static_cast<ACE_HEADER*>(entry)->AceType == ACCESS_ALLOWED_ACE_TYPE &&
                    (EqualSid(who, user.Get()) || IsWellKnownSid(who, WinLocalSystemSid) ||
                     IsWellKnownSid(who, WinBuiltinAdministratorsSid));
    }
    LocalFree(descriptor);
    return isPrivate;
}

void SecurityDescriptorDeleter::operator()(void* descriptor) const
{
    LocalFree(descriptor);
}

SecurityDescriptor GetAccess(const std::string& name, bool addsThisUser)
{
    PACL list = nullptr;
    PSECURITY_DESCRIPTOR found = nullptr;
    GetNamedSecurityInfoW(ToSystemPath(name).c_str(), SE_FILE_OBJECT, DACL_SECURITY_INFORMATION, nullptr,
                          nullptr, &list, nullptr, &found);
    SecurityDescriptor access(found);
    if (!list) return nullptr;
    if (addsThisUser) {
        wchar_t user[] = L"CURRENT_USER";
        EXPLICIT_ACCESSW rights{};
        ULONG size = 0;
        BuildExplicitAccessWithNameW(&rights, user, FILE_ALL_ACCESS, GRANT_ACCESS, NO_INHERITANCE);
        if (BuildSecurityDescriptorW(nullptr, nullptr, 1, &rights, 0, nullptr, access.get(), &size, &found) ==
            ERROR_SUCCESS)
            access.reset(found);
    }
    // Without this flag, a file with a copy of the list wouldn't inherit later changes from its folder.
    SetSecurityDescriptorControl(access.get(), SE_DACL_AUTO_INHERIT_REQ, SE_DACL_AUTO_INHERIT_REQ);
    return access;
}

void CopyAccess(const std::string& from, const std::string& to)
{
    const SecurityDescriptor access = GetAccess(from, false);
    if (access) SetFileSecurityW(ToSystemPath(to).c_str(), DACL_SECURITY_INFORMATION, access.get());
}

}  // namespace zemsdk_vq_infra::platform
