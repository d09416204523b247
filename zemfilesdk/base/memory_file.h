#pragma once

#include "zemfilesdk/base/file.h"

namespace zemsdk_vq_infra {

/// A file whose content is a memory block. The block belongs to the caller.
///
/// If the file is opened as `growable`, `Write` can reallocate the block with `ZemSdkRealloc`. So allocate
/// the block with `ZemSdkMalloc`, or pass null to start with an empty file. Before you close the file, call
/// `GetMemoryFileInfo` to get the block's current address. After closing the file, free the block at this
/// address with `ZemSdkFree`.
class ZEMSDK_API KMemoryFile : public KFile {
public:
    KMemoryFile();
    ~KMemoryFile() override;

    /// The `Open` functions that expect a name do nothing and return false, because a memory file has no
    /// name. Call the `Open` function that expects a buffer instead.
    bool Open(const char* name, const char* mode) override;
    bool Open(const char* name, kFileMode mode, bool text) override;
    /// Stops using the memory block, but doesn't free it.
    bool Close() override;

    uint64_t Read(void* buffer, uint64_t count) override;
    /// Reads a line up to and including its LF, but at most `size` - 1 characters. A CR doesn't end a line.
    /// Returns `buffer`, or null at the end of the data.
    char* ReadString(char* buffer, int size) override;
    /// The `Read...` functions for single integers and characters expect the byte order of the machine, and
    /// ignore `swap`. If too few bytes are left, they return 0 and leave `out` unchanged.
    int32_t ReadInt32(int32_t* out, bool swap = false) override;
    uint32_t ReadUInt32(uint32_t* out, bool swap = false) override;
    int16_t ReadInt16(int16_t* out, bool swap = false) override;
    uint16_t ReadUInt16(uint16_t* out, bool swap = false) override;
    char ReadChar(char* out) override;
    unsigned char ReadUChar(unsigned char* out) override;
    /// Writes bytes at the current position, and returns how many it has written. If the file isn't growable,
    /// writes only as many bytes as fit into the block. If a growable file needs more memory than there is,
    /// writes nothing and returns 0.
    uint64_t Write(const void* data, uint64_t count) override;

    /// Changes the current position. With `kSeekEnd`, subtracts `offset` from the end of the data: 3 leads to
    /// three bytes before the end. If the new position would be outside the data, uses the start or the end
    /// of the data instead.
    void Seek(kSeekPos origin, int64_t offset) override;
    int64_t GetPosition() const override;
    void SetPosition(int64_t offset) override;

    bool IsOpened() const override;
    int GetError() const override;
    void ClearError() override;
    /// Whether the current position is at the end of the data, even if no read has failed yet.
    bool EndOfFile() const override;
    void Format(const char* format, ...) override ZEMSDK_PRINTF(2, 3);
    void* GetMemoryFileInfo(uint64_t& size) override;
    bool Flush() override;

    /// Uses the `size` bytes at `buffer` as the content of the file, but at most 0x7FFFFFFF bytes. If
    /// `growable` is true, `Write` can extend the block. To start with an empty file, call
    /// `Open(nullptr, 0, true)`. In all other cases, the function returns false if `buffer` is null.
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
