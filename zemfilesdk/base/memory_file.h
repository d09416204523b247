#pragma once

#include "zemfilesdk/base/file.h"

namespace zemsdk_vq_infra {

/// A file whose data lie in a block of memory that the caller owns throughout.
///
/// A growable block comes from the library's allocation hooks (or is null), since growing reallocates it
/// there. After writing, the caller takes its final address and size from `GetMemoryFileInfo`, before
/// closing, and frees it with `ZemSdkFree`.
class ZEMSDK_API KMemoryFile : public KFile {
public:
    KMemoryFile();
    ~KMemoryFile() override;

    /// A memory file is never opened by name: both answer false and change nothing.
    bool Open(const char* name, const char* mode) override;
    bool Open(const char* name, kFileMode mode, bool text) override;
    /// Forgets the block.
    bool Close() override;

    uint64_t Read(void* buffer, uint64_t count) override;
    /// One line up to and including its LF; a CR ends none.
    char* ReadString(char* buffer, int size) override;
    /// Integers come in the byte order of the machine, whatever `swap` says. When bytes are missing, the
    /// answer is 0 and the output stays as it is.
    int32_t ReadInt32(int32_t* out, bool swap = false) override;
    uint32_t ReadUInt32(uint32_t* out, bool swap = false) override;
    int16_t ReadInt16(int16_t* out, bool swap = false) override;
    uint16_t ReadUInt16(uint16_t* out, bool swap = false) override;
    char ReadChar(char* out) override;
    unsigned char ReadUChar(unsigned char* out) override;
    /// A fixed block takes what fits; a growable one takes all, or nothing when memory runs out.
    uint64_t Write(const void* data, uint64_t count) override;

    /// Positions stay within the data. From the end, the offset counts back: 3 is three bytes before it.
    void Seek(kSeekPos origin, int64_t offset) override;
    int64_t GetPosition() const override;
    void SetPosition(int64_t offset) override;

    bool IsOpened() const override;
    int GetError() const override;
    void ClearError() override;
    /// True as soon as the position has reached the end of the data.
    bool EndOfFile() const override;
    void Format(const char* format, ...) override __attribute__((format(printf, 2, 3)));
    void* GetMemoryFileInfo(uint64_t& size) override;
    bool Flush() override;

    /// Works on `buffer`, whose `size` bytes (at most 0x7FFFFFFF) are both room and data.
    /// A null block is taken only when it may grow and `size` is 0.
    virtual bool Open(void* buffer, uint64_t size, bool growable);

private:
    template <typename T>
    T ReadValue(T* out);

    char* mBuffer = nullptr;
    uint64_t mCapacity = 0;
    uint64_t mDataSize = 0;
    uint64_t mPosition = 0;
    bool mGrowable = false;
};

}  // namespace zemsdk_vq_infra
