// Runs the Linux program with the name of this file, so that tests under Wine can start `python3` and others
// by name. Absolute Windows paths in the arguments become Linux paths.
//
// Linux programs can't use the pipes of Windows programs. So this program passes on input and output through
// files.

#include <array>
#include <atomic>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include <windows.h>

#include <shellapi.h>

namespace {

template <typename Function>
Function* FindWineFunction(const wchar_t* library, const char* name)
{
    return reinterpret_cast<Function*>(
        reinterpret_cast<void*>(GetProcAddress(GetModuleHandleW(library), name)));
}

std::string ToUtf8(const std::wstring& text)
{
    std::string bytes(text.size() * 3, '\0');
    bytes.resize(WideCharToMultiByte(CP_UTF8, 0, text.data(), static_cast<int>(text.size()), bytes.data(),
                                     static_cast<int>(bytes.size()), nullptr, nullptr));
    return bytes;
}

std::string ToLinuxPath(const std::wstring& path)
{
    static auto* const convert =
        FindWineFunction<char * CDECL(const wchar_t*)>(L"kernel32", "wine_get_unix_file_name");
    char* const converted = convert(path.c_str());
    const std::string result = converted ? converted : ToUtf8(path);
    HeapFree(GetProcessHeap(), 0, converted);
    return result;
}

bool IsAbsolutePath(const std::wstring& text)
{
    return text.size() > 2 && text[1] == L':' && (text[2] == L'\\' || text[2] == L'/');
}

/// A file that is deleted when this program ends.
class TemporaryFile {
public:
    explicit TemporaryFile(const std::wstring& name)
        : mHandle(CreateFileW(name.c_str(), GENERIC_READ | GENERIC_WRITE,
                              FILE_SHARE_READ | FILE_SHARE_WRITE | FILE_SHARE_DELETE, nullptr, CREATE_NEW,
                              FILE_FLAG_DELETE_ON_CLOSE, nullptr))
    {
    }
    ~TemporaryFile() { CloseHandle(mHandle); }
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;

    HANDLE Get() const { return mHandle; }

private:
    HANDLE mHandle;
};

/// Copies until the end of `from`.
void Copy(HANDLE from, HANDLE to)
{
    std::array<char, 65536> buffer;
    DWORD size = 0;
    while (ReadFile(from, buffer.data(), buffer.size(), &size, nullptr) && size > 0)
        WriteFile(to, buffer.data(), size, &size, nullptr);
}

}  // namespace

int main()
{
    int count = 0;
    wchar_t** const given = CommandLineToArgvW(GetCommandLineW(), &count);
    std::wstring self(32768, L'\0');
    self.resize(GetModuleFileNameW(nullptr, self.data(), self.size()));

    const std::wstring base =
        std::filesystem::temp_directory_path() / (L"linux-program-" + std::to_wstring(GetCurrentProcessId()));
    const TemporaryFile input(base + L".in");
    const TemporaryFile output(base + L".out");
    const TemporaryFile errors(base + L".err");

    // If this process is ended by force, the Linux program ends too.
    std::vector<std::string> arguments{
        "/bin/sh", "-c",
        R"(PATH=/usr/bin:$PATH exec setpriv --pdeathsig KILL "$@" < "$0.in" > "$0.out" 2> "$0.err")",
        ToLinuxPath(base), ToUtf8(std::filesystem::path(self).stem())};
    for (int i = 1; i < count; ++i)
        arguments.push_back(IsAbsolutePath(given[i]) ? ToLinuxPath(given[i]) : ToUtf8(given[i]));
    std::vector<char*> pointers;
    for (std::string& argument : arguments) pointers.push_back(argument.data());
    pointers.push_back(nullptr);

    const HANDLE standardInput = GetStdHandle(STD_INPUT_HANDLE);
    if (GetFileType(standardInput) != FILE_TYPE_CHAR) Copy(standardInput, input.Get());

    std::atomic<bool> hasEnded{false};
    int result = 0;
    std::thread program([&] {
        result = FindWineFunction<int CDECL(char* const*, int)>(L"ntdll",
                                                                "__wine_unix_spawnvp")(pointers.data(), true);
        hasEnded = true;
    });
    for (bool isLast = false; !isLast;) {
        isLast = hasEnded;
        Copy(output.Get(), GetStdHandle(STD_OUTPUT_HANDLE));
        Copy(errors.Get(), GetStdHandle(STD_ERROR_HANDLE));
        if (!isLast) Sleep(1);
    }
    program.join();
    return result;
}
