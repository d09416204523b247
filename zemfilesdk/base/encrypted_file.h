#pragma once

#include <memory>

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

class KTwofish;

/// A layer that enciphers what is written through it and deciphers what is read, in blocks of 16 bytes.
///
/// Positions are those of the stream below; what lies before the base offset is never touched. The stream
/// ends on a block, filled up with zeros, and doesn't say where the data end: a reader that asks for more
/// gets the filling. The block last written to reaches the stream when the layer moves to another one, is
/// flushed, closed or destroyed, so the layers below must live until then.
class ZEMSDK_API KEncryptedFile : public KChainedFile {
public:
    /// `key` points to 16 bytes, which are copied. Over an open layer, starts where that one stands.
    KEncryptedFile(const char* key, int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);
    ~KEncryptedFile() override;

    bool Open(void* buffer, uint64_t size, bool growable) override;
    bool Open(KFile* file) override;
    bool Open(const char* name, const char* mode) override;
    /// Appending keeps what is there and starts behind its last block.
    bool Open(const char* name, kFileMode mode, bool text) override;
    bool Close() override;

    uint64_t Read(void* buffer, uint64_t count) override;
    /// One line up to and including its LF; null when the data end before it does.
    char* ReadString(char* buffer, int size) override;
    uint64_t Write(const void* data, uint64_t count) override;

    void Seek(kSeekPos origin, int64_t offset) override;
    int64_t GetPosition() const override;
    void SetPosition(int64_t offset) override;

    bool IsOpened() const override;
    /// Stays set after a failed write until `ClearError`; moving to another position doesn't clear it.
    int GetError() const override;
    void ClearError() override;
    bool EndOfFile() const override;

    /// Writes the text with its terminating zero byte, unlike the other layers.
    void Format(const char* format, ...) override __attribute__((format(printf, 2, 3)));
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
