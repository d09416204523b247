#include "zemfilesdk/base/memory_file.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "zemfilesdk/base/file_p.h"
#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {

KMemoryFile::KMemoryFile() = default;

KMemoryFile::~KMemoryFile() = default;

bool KMemoryFile::Open(const char*, const char*)
{
    return false;
}

bool KMemoryFile::Open(const char*, kFileMode, bool)
{
    return false;
}

bool KMemoryFile::Open(void* buffer, uint64_t size, bool growable)
{
    constexpr uint64_t kLargest = 0x7FFFFFFF;
    if (!buffer && (size || !growable)) return false;
    mBuffer = static_cast<char*>(buffer);
    mCapacity = mDataSize = std::min(size, kLargest);
    mPosition = 0;
    mGrowable = growable;
    return true;
}

bool KMemoryFile::Close()
{
    const bool opened = IsOpened();
    mBuffer = nullptr;
    mCapacity = mDataSize = mPosition = 0;
    mGrowable = false;
    return opened;
}

uint64_t KMemoryFile::Read(void* buffer, uint64_t count)
{
    if (!buffer || !IsOpened()) return 0;
    count = std::min(count, mDataSize - mPosition);
    if (count) std::memcpy(buffer, mBuffer + mPosition, count);
    mPosition += count;
    return count;
}

char* KMemoryFile::ReadString(char* buffer, int size)
{
    if (!buffer || size < 1 || !IsOpened() || mPosition == mDataSize) return nullptr;
    const char* begin = mBuffer + mPosition;
    uint64_t count = std::min(uint64_t(size) - 1, mDataSize - mPosition);
    if (const void* lineFeed = std::memchr(begin, '\n', count)) {
        count = static_cast<const char*>(lineFeed) - begin + 1;
    }
    std::memcpy(buffer, begin, count);
    buffer[count] = 0;
    mPosition += count;
    return buffer;
}

template <typename T>
T KMemoryFile::ReadValue(T* out)
{
    if (!out || !IsOpened() || mDataSize - mPosition < sizeof(T)) return 0;
    std::memcpy(out, mBuffer + mPosition, sizeof(T));
    mPosition += sizeof(T);
    return *out;
}

int32_t KMemoryFile::ReadInt32(int32_t* out, bool)
{
    return ReadValue(out);
}

uint32_t KMemoryFile::ReadUInt32(uint32_t* out, bool)
{
    return ReadValue(out);
}

int16_t KMemoryFile::ReadInt16(int16_t* out, bool)
{
    return ReadValue(out);
}

uint16_t KMemoryFile::ReadUInt16(uint16_t* out, bool)
{
    return ReadValue(out);
}

char KMemoryFile::ReadChar(char* out)
{
    return ReadValue(out);
}

unsigned char KMemoryFile::ReadUChar(unsigned char* out)
{
    return ReadValue(out);
}

uint64_t KMemoryFile::Write(const void* data, uint64_t count)
{
    if (!data || !IsOpened()) return 0;
    const uint64_t space = mCapacity - mPosition;
    if (count > space) {
        if (mGrowable) {
            const uint64_t growth = std::max(mCapacity, count - space + 1);
            if (growth > std::numeric_limits<size_t>::max() - mCapacity) return 0;
            void* grown = ZemSdkRealloc(mBuffer, mCapacity + growth);
            if (!grown) return 0;
            mBuffer = static_cast<char*>(grown);
            mCapacity += growth;
        } else {
            count = space;
        }
    }
    if (count) std::memcpy(mBuffer + mPosition, data, count);
    mPosition += count;
    mDataSize = std::max(mDataSize, mPosition);
    return count;
}

void KMemoryFile::Seek(kSeekPos origin, int64_t offset)
{
    if (!IsOpened()) return;
    // Limit the offset, so that the sums below can't overflow. Offsets beyond this limit lead to the start or
    // the end of the data anyway.
    constexpr int64_t kFar = std::numeric_limits<int64_t>::max() / 2;
    offset = std::clamp(offset, -kFar, kFar);
    int64_t target = 0;
    if (origin == kSeekBegin) target = offset;
    if (origin == kSeekCurrent) target = int64_t(mPosition) + offset;
    if (origin == kSeekEnd) target = int64_t(mDataSize) - offset;
    mPosition = std::clamp<int64_t>(target, 0, mDataSize);
}

int64_t KMemoryFile::GetPosition() const
{
    return mPosition;
}

void KMemoryFile::SetPosition(int64_t offset)
{
    if (IsOpened() && offset >= 0 && uint64_t(offset) <= mDataSize) mPosition = offset;
}

bool KMemoryFile::IsOpened() const
{
    return mBuffer || (mCapacity == 0 && mGrowable);
}

int KMemoryFile::GetError() const
{
    return 0;
}

void KMemoryFile::ClearError() {}

bool KMemoryFile::EndOfFile() const
{
    return !mBuffer || mPosition >= mDataSize;
}

void KMemoryFile::Format(const char* format, ...)
{
    if (!IsOpened()) return;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    Write(text.data(), text.size());
}

void* KMemoryFile::GetMemoryFileInfo(uint64_t& size)
{
    size = mDataSize;
    return mBuffer;
}

bool KMemoryFile::Flush()
{
    return IsOpened();
}

}  // namespace zemsdk_vq_infra
