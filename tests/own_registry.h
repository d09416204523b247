#pragma once

#include <filesystem>
#include <string>

#include "tests/temporary_folder.h"
#include "zemfilesdk/platform/registry.h"

#ifdef _WIN32
#include "zemfilesdk/platform/windows/api_p.h"
#endif

/// Provides an empty registry for the user and another one for the machine, so that tests don't change the
/// real ones. The destructor deletes both. On Windows, their keys are in the registry of Windows instead of
/// in files.
class OwnRegistry {
public:
    static constexpr char kUserFile[] = "user/registry";
    static constexpr char kMachineFile[] = "machine/registry";

    OwnRegistry()
    {
        // The library creates only the folder of the user's registry.
        std::filesystem::create_directory(mFolder / "machine");
        SetFiles(mFolder / kUserFile, mFolder / kMachineFile);
    }
    ~OwnRegistry()
    {
        SetFiles("", "");
#ifdef _WIN32
        for (const char* file : {kUserFile, kMachineFile})
            RegDeleteTreeW(HKEY_CURRENT_USER, FindKey(file).c_str());
#endif
    }
    OwnRegistry(const OwnRegistry&) = delete;
    OwnRegistry& operator=(const OwnRegistry&) = delete;

    /// Returns the folder that contains the registry files.
    const TemporaryFolder& Folder() const
    {
        return mFolder;
    }

#ifdef _WIN32
    /// Returns the key that Windows has instead of `kUserFile` or `kMachineFile`, relative to
    /// HKEY_CURRENT_USER.
    std::wstring FindKey(const std::string& file) const
    {
        const std::string name = zemsdk_vq_infra::platform::NativePath(mFolder / file);
        return std::filesystem::u8path("Software\\zemfilesdk\\Registries\\" + name).wstring();
    }
#endif

private:
    static void SetFiles(const std::string& user, const std::string& machine)
    {
        using namespace zemsdk_vq_infra::platform;
        SetRegistryFile(RegistryRoot::kCurrentUser, user);
        SetRegistryFile(RegistryRoot::kLocalMachine, machine);
    }

    const TemporaryFolder mFolder;
};
