/*
 * Simulates a full disk by redirecting the calls that write or resize files to lambdas, which
 * check the new size first. Once `LimitSystem` has installed them, they stay, and `gLimit` decides
 * whether they interfere. `DiskLimit` changes this limit for its lifetime, while `KillAtFileSize`
 * sets it permanently and makes `IsAllowed` end the process. `FullFile` combines an empty file
 * with a limit of 0.
 */
#include "tests/system/disk_limit.h"

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <utility>

#include <windows.h>

#include "tests/system/crash.h"
#include "tests/system/windows/redirect_calls.h"
#include "zemfilesdk/platform/files.h"

namespace {

int64_t gLimit = INT64_MAX;
bool gEndsProcess = false;

/// Returns whether a file may have `size` bytes. Otherwise, sets the error or ends the process.
bool IsAllowed(HANDLE file, int64_t size)
{
    // Pipes and consoles have no limit, so output to them still works.
    if (size <= gLimit || GetFileType(file) != FILE_TYPE_DISK) return true;
    if (gEndsProcess) KillThisProcess();
    SetLastError(ERROR_DISK_FULL);
    return false;
}

int64_t GetPosition(HANDLE file)
{
    // Moving by 0 bytes only reads the position.
    LARGE_INTEGER position = {};
    SetFilePointerEx(file, {}, &position, FILE_CURRENT);
    return position.QuadPart;
}

/// A function of the system that is replaced in the whole process.
template <class Function>
struct Replaced {
    // The redirection changes import tables and not the function itself, so a replacement can
    // still reach the system through `original`.
    Replaced(const char* name, Function replacement)
        : original(reinterpret_cast<Function>(FindFunction(L"kernelbase.dll", name)))
    {
        RedirectCalls(reinterpret_cast<void*>(original), reinterpret_cast<void*>(replacement));
    }
    const Function original;
};

void LimitSystem()
{
    // Because the object is static, the calls are redirected only once, and the lambda can use it
    // without a capture. With a capture, it couldn't be converted to a function pointer.
    static const Replaced<decltype(&WriteFile)> write(
        "WriteFile", [](HANDLE file, const void* data, DWORD size, DWORD* written, OVERLAPPED* overlapped) {
            if (written) *written = 0;
            // An `OVERLAPPED` contains the start in two halves: 1 in `OffsetHigh` and 16 in
            // `Offset` mean 4294967312.
            const int64_t start =
                overlapped ? int64_t(overlapped->OffsetHigh) << 32 | overlapped->Offset : GetPosition(file);
            return IsAllowed(file, start + size) ? write.original(file, data, size, written, overlapped)
                                                 : FALSE;
        });
    static const Replaced<decltype(&SetEndOfFile)> resize("SetEndOfFile", [](HANDLE file) {
        return IsAllowed(file, GetPosition(file)) ? resize.original(file) : FALSE;
    });
    static const Replaced<decltype(&SetFileInformationByHandle)> setInformation(
        "SetFileInformationByHandle",
        [](HANDLE file, FILE_INFO_BY_HANDLE_CLASS kind, void* information, DWORD size) {
            // The information starts with the new size.
            const bool isSize = kind == FileEndOfFileInfo || kind == FileAllocationInfo;
            return !isSize || IsAllowed(file, *static_cast<const int64_t*>(information))
                       ? setInformation.original(file, kind, information, size)
                       : FALSE;
        });
}

}  // namespace

struct DiskLimit::State {
    int64_t before;
};

DiskLimit::DiskLimit(size_t size) : mState(std::make_unique<State>())
{
    LimitSystem();
    // Limits can be nested, if they are destroyed in reverse order.
    mState->before = std::exchange(gLimit, int64_t(size));
}

DiskLimit::~DiskLimit()
{
    gLimit = mState->before;
}

void KillAtFileSize(size_t size)
{
    LimitSystem();
    gLimit = int64_t(size);
    gEndsProcess = true;
}

int CountDiskWaits()
{
    static int count = 0;
    static const Replaced<decltype(&FlushFileBuffers)> flush("FlushFileBuffers", [](HANDLE file) {
        ++count;
        return flush.original(file);
    });
    return count;
}

FullFile::FullFile(const std::string& name)
    : mName(name.empty() ? zemsdk_vq_infra::platform::MakeTemporaryFile("", "full") : name)
{
    std::ofstream(std::filesystem::u8path(mName));
    mLimit = std::make_unique<DiskLimit>(0);
}

FullFile::~FullFile()
{
    std::error_code ignored;
    std::filesystem::remove(std::filesystem::u8path(mName), ignored);
}
