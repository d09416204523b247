#include "zemfilesdk/platform/machine.h"

#include <algorithm>
#include <cstdlib>

#include "zemfilesdk/platform/registry.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

#include <shlobj.h>

namespace zemsdk_vq_infra::platform {

namespace {

/// Returns the path of a folder that Windows provides for the user, such as the one for documents.
std::string GetUserFolder(const KNOWNFOLDERID& id)
{
    wchar_t* path = nullptr;
    std::string folder;
    // Without `KF_FLAG_DONT_VERIFY`, the function fails if the folder doesn't exist yet.
    if (SHGetKnownFolderPath(id, KF_FLAG_DONT_VERIFY, nullptr, &path) == S_OK) folder = FromSystemPath(path);
    CoTaskMemFree(path);
    return folder;
}

}  // namespace

std::string GetHostName()
{
    wchar_t name[MAX_COMPUTERNAME_LENGTH + 1];
    DWORD length = std::size(name);
    return GetComputerNameW(name, &length) != 0 ? ToUtf8({name, length}) : "";
}

void GetSystemVersion(int& major, int& minor)
{
    // `GetVersionExW` would return the version for which the program was made.
    using Function = LONG(WINAPI*)(OSVERSIONINFOW*);
    major = minor = 0;
    OSVERSIONINFOW version{};
    version.dwOSVersionInfoSize = sizeof version;
    const auto getVersion = reinterpret_cast<Function>(
        reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(L"ntdll.dll"), "RtlGetVersion")));
    if (getVersion == nullptr || getVersion(&version) != 0) return;
    major = static_cast<int>(version.dwMajorVersion);
    minor = static_cast<int>(version.dwMinorVersion);
}

int GetProcessorCount()
{
    SYSTEM_INFO info{};
    GetSystemInfo(&info);
    return static_cast<int>(info.dwNumberOfProcessors);
}

uint64_t GetProcessMask()
{
    DWORD_PTR mask = 0, systemMask = 0;
    GetProcessAffinityMask(GetCurrentProcess(), &mask, &systemMask);
    if (mask != 0) return mask;
    // Windows puts processors into groups of up to 64. If the threads of this process run in several groups,
    // the mask is 0. Return the processors in the group of this thread.
    GROUP_AFFINITY affinity{};
    GetThreadGroupAffinity(GetCurrentThread(), &affinity);
    return affinity.Mask;
}

std::string GetProgramPath()
{
    constexpr size_t kMaxLength = 32767;
    std::wstring path(kMaxLength + 1, L'\0');
    path.resize(GetModuleFileNameW(nullptr, path.data(), static_cast<DWORD>(path.size())));
    return FromSystemPath(path);
}

uint64_t GetFreeMemory()
{
    MEMORYSTATUSEX status{};
    status.dwLength = sizeof status;
    if (GlobalMemoryStatusEx(&status) == 0) return 0;
    return std::min(status.ullAvailPageFile, status.ullAvailVirtual);
}

std::vector<int> GetSerialPorts()
{
    constexpr char kPortPrefix[] = "COM";
    std::vector<int> ports;
    std::vector<std::string> devices;
    RegistryKey key;
    key.Open(RegistryRoot::kLocalMachine, "HARDWARE\\DEVICEMAP\\SERIALCOMM", kRegistryRead);
    key.ListValues(devices);
    for (const std::string& device : devices) {
        uint32_t type = 0;
        std::string port;
        if (key.Read(device, type, port) == kRegistrySuccess && port.rfind(kPortPrefix, 0) == 0) {
            ports.push_back(std::atoi(port.c_str() + std::size(kPortPrefix) - 1));
        }
    }
    std::sort(ports.begin(), ports.end());
    return ports;
}

std::string GetHomeFolder()
{
    return GetUserFolder(FOLDERID_Profile);
}

std::string GetUserConfigFolder()
{
    const std::string folder = GetUserFolder(FOLDERID_RoamingAppData);
    return folder.empty() ? "" : folder + "/zemfilesdk";
}

std::string GetUserDocumentsFolder()
{
    return GetUserFolder(FOLDERID_Documents);
}

bool EndProcess(int process)
{
    // Handles have 32 significant bits, and are sign-extended. -1 is the handle of this process.
    constexpr UINT kExitCode = 1;
    return TerminateProcess(reinterpret_cast<HANDLE>(static_cast<intptr_t>(process)), kExitCode) != 0;
}

}  // namespace zemsdk_vq_infra::platform
