#include "zemfilesdk/platform/library.h"

#include <vector>

#include "zemfilesdk/platform/windows/handles_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Makes `LoadLibraryExW` also search the folders in the environment variable PATH, in this order.
class PathFolders {
public:
    PathFolders()
    {
        // Add the system folder too, so that it is searched before PATH. Otherwise, an old copy of a system
        // library that another program has installed could be loaded instead.
        wchar_t system[MAX_PATH] = {};
        GetSystemDirectoryW(system, MAX_PATH);
        std::wstring folders(GetEnvironmentVariableW(L"PATH", nullptr, 0), L'\0');
        folders.resize(GetEnvironmentVariableW(L"PATH", folders.data(), static_cast<DWORD>(folders.size())));
        folders.insert(0, std::wstring(system) + L';');
        // Windows searches the folder that was added last first, so start at the end of the list.
        while (!folders.empty()) {
            const size_t start = folders.rfind(L';') + 1;
            // Fails for relative folders, which would depend on the current folder.
            if (const auto added = AddDllDirectory(folders.c_str() + start)) mAdded.push_back(added);
            folders.resize(start > 0 ? start - 1 : 0);
        }
    }
    ~PathFolders()
    {
        for (const DLL_DIRECTORY_COOKIE added : mAdded) RemoveDllDirectory(added);
    }
    PathFolders(const PathFolders&) = delete;
    PathFolders& operator=(const PathFolders&) = delete;

private:
    std::vector<DLL_DIRECTORY_COOKIE> mAdded;
};

/// Loads a library and those that it needs. Never searches the current folder: a library there could come
/// from the same source as a scene that the user has downloaded.
HMODULE Load(const std::wstring& name, DWORD folders)
{
    if (HMODULE library = LoadLibraryExW(name.c_str(), nullptr, folders)) return library;
    if (GetLastError() != ERROR_MOD_NOT_FOUND) return nullptr;
    const PathFolders more;
    return LoadLibraryExW(name.c_str(), nullptr, folders);
}

HMODULE LoadFile(const std::string& name)
{
    // `LOAD_LIBRARY_SEARCH_DLL_LOAD_DIR` needs an absolute path.
    const std::wstring path = ToSystemPath(name);
    std::wstring full(GetFullPathNameW(path.c_str(), 0, nullptr, nullptr), L'\0');
    full.resize(GetFullPathNameW(path.c_str(), static_cast<DWORD>(full.size()), full.data(), nullptr));
    return Load(full, LOAD_LIBRARY_SEARCH_DLL_LOAD_DIR | LOAD_LIBRARY_SEARCH_DEFAULT_DIRS);
}

}  // namespace

void* OpenLibrary(const std::string& name)
{
    if (ToSystemPath(name).empty()) return nullptr;
    const NoMessageBoxes quiet;
    const bool hasFolder = name.find_first_of("/\\:") != std::string::npos;
    HMODULE library = hasFolder ? nullptr : Load(ToWide(name), LOAD_LIBRARY_SEARCH_DEFAULT_DIRS);
    if (library == nullptr) library = LoadFile(name);
    if (library == nullptr) return nullptr;
    HMODULE pinned = nullptr;
    GetModuleHandleExW(GET_MODULE_HANDLE_EX_FLAG_PIN | GET_MODULE_HANDLE_EX_FLAG_FROM_ADDRESS,
                       reinterpret_cast<const wchar_t*>(library), &pinned);
    return library;
}

void* FindSymbol(void* library, const std::string& name)
{
    if (library == nullptr || name.empty()) return nullptr;
    return reinterpret_cast<void*>(GetProcAddress(static_cast<HMODULE>(library), name.c_str()));
}

bool CloseLibrary(void* library)
{
    return library != nullptr && FreeLibrary(static_cast<HMODULE>(library)) != 0;
}

}  // namespace zemsdk_vq_infra::platform
