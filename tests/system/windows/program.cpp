/*
 * Starts a program directly, with its standard streams connected to files in a temporary folder.
 * Windows passes a single command line instead of a list, so `Quote` encodes each argument in such
 * a way that the program can split the line again. The output is read after the program has ended.
 */
#include "tests/system/program.h"

#include <filesystem>

#include <windows.h>

#include "tests/temporary_folder.h"

namespace {

/// Encloses an argument in quotation marks, in the way in which programs split their command line.
std::wstring Quote(const std::string& argument)
{
    std::wstring quoted = L"\"";
    // The number of backslashes directly before the current letter. In `a\"b`, it is 1 at the
    // quotation mark, so two more are added, which results in `a\\\"b`.
    size_t backslashes = 0;
    const std::filesystem::path text = std::filesystem::u8path(argument);
    for (const wchar_t letter : text.native()) {
        // Backslashes have a special meaning only before a quotation mark.
        if (letter == L'"') quoted.append(backslashes + 1, L'\\');
        backslashes = letter == L'\\' ? backslashes + 1 : 0;
        quoted += letter;
    }
    // Backslashes at the end are doubled, because the last one would otherwise escape the closing
    // quotation mark.
    return quoted.append(backslashes, L'\\') + L'"';
}

/// Opens a file that the started program inherits.
HANDLE Open(const std::string& name, DWORD access, DWORD disposition)
{
    // `TRUE` makes the handle inheritable. `CreateProcessW` must also allow inheritance.
    SECURITY_ATTRIBUTES attributes = {sizeof attributes, nullptr, TRUE};
    return CreateFileW(std::filesystem::u8path(name).c_str(), access, FILE_SHARE_READ, &attributes,
                       disposition, FILE_ATTRIBUTE_NORMAL, nullptr);
}

}  // namespace

ProgramResult RunProgram(const std::vector<std::string>& arguments, const std::string& input)
{
    const TemporaryFolder folder;
    std::wstring command;
    for (const std::string& argument : arguments) command += Quote(argument) + L" ";
    STARTUPINFOW start = {};
    start.cb = sizeof start;
    start.dwFlags = STARTF_USESTDHANDLES;
    start.hStdInput = Open(folder.Write("input", input), GENERIC_READ, OPEN_EXISTING);
    start.hStdOutput = Open(folder / "output", GENERIC_WRITE, CREATE_ALWAYS);
    start.hStdError = Open(folder / "errors", GENERIC_WRITE, CREATE_ALWAYS);
    PROCESS_INFORMATION process = {};
    DWORD exitCode = DWORD(-1);
    // The function may modify the command line, so it needs a writable buffer.
    if (CreateProcessW(nullptr, command.data(), nullptr, nullptr, TRUE, 0, nullptr, nullptr, &start,
                       &process)) {
        WaitForSingleObject(process.hProcess, INFINITE);
        GetExitCodeProcess(process.hProcess, &exitCode);
        CloseHandle(process.hThread);
        CloseHandle(process.hProcess);
    }
    // An open handle for writing could prevent `Read` from opening the file.
    for (const HANDLE file : {start.hStdInput, start.hStdOutput, start.hStdError}) CloseHandle(file);
    return {int(exitCode), folder.Read("output"), folder.Read("errors")};
}
