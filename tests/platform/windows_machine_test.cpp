#include "zemfilesdk/platform/machine.h"

#include "tests/own_registry.h"

using namespace zemsdk_vq_infra::platform;

TEST(WindowsMachine, EndProcessExpectsHandle)
{
    // The new process is suspended, so it can't end by itself.
    std::wstring program = std::filesystem::u8path(GetProgramPath()).wstring();
    STARTUPINFOW start{};
    start.cb = sizeof start;
    PROCESS_INFORMATION process{};
    ASSERT_TRUE(CreateProcessW(program.c_str(), nullptr, nullptr, nullptr, false, CREATE_SUSPENDED, nullptr,
                               nullptr, &start, &process));
    EXPECT_TRUE(EndProcess(static_cast<int>(reinterpret_cast<intptr_t>(process.hProcess))));
    EXPECT_EQ(WaitForSingleObject(process.hProcess, 10'000), WAIT_OBJECT_0);
    DWORD exitCode = 0;
    EXPECT_TRUE(GetExitCodeProcess(process.hProcess, &exitCode));
    EXPECT_EQ(exitCode, 1u);
    CloseHandle(process.hThread);
    CloseHandle(process.hProcess);

    for (const int none : {0, -2}) EXPECT_FALSE(EndProcess(none));
    // -1 is this process.
    EXPECT_EXIT((EndProcess(-1), std::_Exit(0)), testing::ExitedWithCode(1), "");
}

TEST(WindowsMachine, SerialPortsComeFromRegistry)
{
    const OwnRegistry registry;
    EXPECT_EQ(GetSerialPorts(), std::vector<int>());
    RegistryKey key;
    ASSERT_EQ(key.Create(RegistryRoot::kLocalMachine, "HARDWARE\\DEVICEMAP\\SERIALCOMM", "", kRegistryWrite),
              kRegistrySuccess);
    const std::pair<const char*, const char*> devices[] = {
        {"\\Device\\Serial0", "COM12"}, {"\\Device\\USBSER000", "COM3"}, {"\\Device\\Other", "CNCA0"}};
    for (const auto& [device, port] : devices) {
        EXPECT_EQ(key.Write(device, kRegistryText, std::string(port) + '\0'), kRegistrySuccess);
    }
    EXPECT_EQ(GetSerialPorts(), (std::vector<int>{3, 12}));
}

TEST(WindowsMachine, UserFoldersAreThoseOfWindows)
{
    const auto getVariable = [](const wchar_t* name) {
        return std::filesystem::path(_wgetenv(name)).generic_u8string();
    };
    EXPECT_EQ(GetHomeFolder(), getVariable(L"USERPROFILE"));
    EXPECT_EQ(GetUserConfigFolder(), getVariable(L"APPDATA") + "/zemfilesdk");
    EXPECT_NE(GetUserDocumentsFolder(), "");
}
