#pragma once

#include <memory>

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

class KTwofish;

/// A layer that encrypts data when it is written, and decrypts it when it is read, in blocks of 16 bytes.
///
/// Positions are relative to the start of the next layer, not to the base offset. You can't read or write
/// data before the base offset. The last block is padded with zeros. The stream doesn't store the length of
/// the data, so the padding is read like data.
///
/// The layer buffers the last block that you have written to. It writes the buffer when you access another
/// block, and in `Flush`, `Close` and the destructor. So the next layer must still exist when this one is
/// destroyed.
class ZEMSDK_API KEncryptedFile : public KChainedFile {
public:
    /// `key` points to 16 bytes, which are copied. If `next` is already open and `mode` isn't `eClosed`, the
    /// layer starts at the current position of `next`.
    KEncryptedFile(const char* key, int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);
    ~KEncryptedFile() override;

    bool Open(void* buffer, uint64_t size, bool growable) override;
    bool Open(KFile* file) override;
    bool Open(const char* name, const char* mode) override;
    /// In the mode `kFileAppend`, new data starts after the last block of the existing data, including its
    /// padding.
    bool Open(const char* name, kFileMode mode, bool text) override;
    bool Close() override;

    uint64_t Read(void* buffer, uint64_t count) override;
    /// Reads a line of up to `size` - 1 characters, including its LF. Returns null if the data ends without
    /// an LF.
    char* ReadString(char* buffer, int size) override;
    uint64_t Write(const void* data, uint64_t count) override;

    void Seek(kSeekPos origin, int64_t offset) override;
    int64_t GetPosition() const override;
    void SetPosition(int64_t offset) override;

    bool IsOpened() const override;
    /// After a failed write, returns a value other than 0 until `ClearError` is called. Moving to another
    /// position doesn't clear the error.
    int GetError() const override;
    void ClearError() override;
    bool EndOfFile() const override;

    /// Writes formatted text and a terminating zero. Other layers don't write this zero.
    void Format(const char* format, ...) override ZEMSDK_PRINTF(2, 3);
    int Truncate(uint64_t size) override;
    void* GetMemoryFileInfo(uint64_t& size) override;
    bool Flush() override;

private:
    enum { kBlockSize = 16 };
    enum EDirection { eNone, eReading, eWriting };

    void Encrypt(const unsigned char* in, unsigned char* out) const;
    void Decrypt(const unsigned char* in, unsigned char* out) const;

    bool FetchBlock(int64_t block);
    bool FlushBlock(int64_t block);
    int64_t FindLastBlockIndex();
    int64_t GetBlockBoundary(int64_t block) const;
    int64_t GetNearestBlockBoundary(int64_t position) const;
    int64_t GetNearestBlockIndex(int64_t position) const;
    int GetOffsetInBlock(int64_t position) const;
    bool ReadBlock(int64_t block, int offset, int count, void* dest);
    bool WriteBlock(int64_t block, int offset, int count, const void* source);

    void Reset();
    bool Start(bool opened);
    bool MoveTo(int64_t block, EDirection direction);
    bool PutBlocks(int64_t block, uint64_t count, const unsigned char* cipher);
    uint64_t ReadBlocks(int64_t block, uint64_t count, unsigned char* dest);
    uint64_t WriteBlocks(int64_t block, uint64_t count, const unsigned char* source);
    bool FlushPending();
    bool BufferBlock(int64_t block, bool fetch);

    EDirection mLastDirection = eNone;
    int64_t mPosition;
    int64_t mBufferedBlock = -1;
    int64_t mLastTransferred = -1;
    int64_t mLastBlock = -1;
    unsigned char mPlain[kBlockSize] = {};
    bool mModified = false;
    bool mWriteFailed = false;
    bool mMetEnd = false;
    std::unique_ptr<KTwofish> mCipher;
};

}  // namespace zemsdk_vq_infra
