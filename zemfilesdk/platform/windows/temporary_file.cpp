#include "zemfilesdk/platform/temporary_file.h"

#include <utility>

#include <fcntl.h>
#include <io.h>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/windows/access_p.h"
#include "zemfilesdk/platform/windows/handles_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

struct TemporaryFile::State {
    ~State()
    {
        if (stream) std::fclose(stream);
    }

    FILE* stream = nullptr;
    /// A second handle for the file. Other threads use it while `DropUnwritten` replaces the one of the
    /// stream.
    Handle file;
};

namespace {

/// Returns a stream for the open file, or null on failure.
FILE* MakeStream(const Handle& opened, const char* mode)
{
    Handle file = opened.IsOpen() ? Duplicate(opened.Get()) : Handle();
    const int descriptor =
        file.IsOpen() ? _open_osfhandle(reinterpret_cast<intptr_t>(file.Get()), _O_BINARY | _O_NOINHERIT)
                      : -1;
    if (descriptor < 0) {
        FailWithLastError();
        return nullptr;
    }
    file.Release();
    FILE* const stream = _fdopen(descriptor, mode);
    if (!stream) _close(descriptor);
    return stream;
}

}  // namespace

TemporaryFile::TemporaryFile(std::unique_ptr<State> state) : mState(std::move(state)) {}

TemporaryFile::~TemporaryFile() = default;

std::unique_ptr<TemporaryFile> TemporaryFile::Make(const std::string& folder, const std::string& prefix)
{
    auto state = std::make_unique<State>();
    const PrivateAccess access;
    state->file = Handle(CreateFileW(
        ToSystemPath(GetTemporaryName(folder, prefix)).c_str(), GENERIC_READ | GENERIC_WRITE | DELETE,
        kShareAll, access.Get(), CREATE_NEW, FILE_ATTRIBUTE_TEMPORARY | FILE_FLAG_DELETE_ON_CLOSE, nullptr));
    state->stream = MakeStream(state->file, "w+b");
    return std::unique_ptr<TemporaryFile>(state->stream ? new TemporaryFile(std::move(state)) : nullptr);
}

std::unique_ptr<TemporaryFile> TemporaryFile::OpenForReading() const
{
    auto state = std::make_unique<State>();
    state->file = Handle(ReOpenFile(mState->file.Get(), GENERIC_READ, kShareAll, 0));
    state->stream = MakeStream(state->file, "rb");
    return std::unique_ptr<TemporaryFile>(state->stream ? new TemporaryFile(std::move(state)) : nullptr);
}

FILE* TemporaryFile::GetStream() const
{
    return mState->stream;
}

bool TemporaryFile::IsWritable() const
{
    return true;
}

bool TemporaryFile::Cut(uint64_t size)
{
    DropUnwritten(mState->stream);
    return ResizeFile(mState->stream, size);
}

bool TemporaryFile::Close()
{
    const bool isWritten = CloseFile(std::exchange(mState->stream, nullptr));
    mState->file.Reset(nullptr);
    return isWritten;
}

}  // namespace zemsdk_vq_infra::platform
