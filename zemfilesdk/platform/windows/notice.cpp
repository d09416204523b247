#include "zemfilesdk/platform/notice.h"

#include <string>

#include "zemfilesdk/platform/notice_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Whether a user can see the windows of this process. Services and many scheduled tasks run without a
/// visible desktop. All processes in session 0 do.
bool HasVisibleDesktop()
{
    DWORD session = 0;
    USEROBJECTFLAGS flags{};
    return ProcessIdToSessionId(GetCurrentProcessId(), &session) != 0 && session != 0 &&
           GetUserObjectInformationW(GetProcessWindowStation(), UOI_FLAGS, &flags, sizeof flags, nullptr) !=
               0 &&
           (flags.dwFlags & WSF_VISIBLE) != 0;
}

}  // namespace

void ShowSystemNotice(const char* caption, const char* text)
{
    if (HasVisibleDesktop()) {
        MessageBoxW(nullptr, ToWide(text).c_str(), ToWide(caption).c_str(), MB_OK | MB_ICONINFORMATION);
    } else {
        // Nobody could close a message box, so the process would wait forever.
        OutputDebugStringW(ToWide(std::string(caption) + ": " + text + '\n').c_str());
    }
}

std::string GetLastErrorText()
{
    constexpr DWORD kFlags = FORMAT_MESSAGE_FROM_SYSTEM | FORMAT_MESSAGE_IGNORE_INSERTS;
    const DWORD error = GetLastError();
    wchar_t text[1024];
    DWORD length = FormatMessageW(kFlags, nullptr, error, 0, text, std::size(text), nullptr);
    if (length == 0) return "Error " + std::to_string(error);
    // The text ends with a line break.
    while (length > 0 && text[length - 1] <= L' ') --length;
    return ToUtf8({text, length});
}

}  // namespace zemsdk_vq_infra::platform
