#include "zemfilesdk/base/encrypted_file.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/base/file_p.h"
#include "zemfilesdk/base/twofish_p.h"

namespace zemsdk_vq_infra {

namespace {

/// The maximum number of blocks that are encrypted or decrypted at a time. This many blocks fit into the
/// cache of the processor.
constexpr uint64_t kRunBlocks = 64 * 1024 / KTwofish::kBlockSize;

}  // namespace

KEncryptedFile::KEncryptedFile(const char* key, int64_t baseOffset, KChainedFile* next, EMode mode,
                               bool ownNext)
    : KChainedFile(baseOffset, next, mode, ownNext), mPosition(baseOffset),
      mCipher(std::make_unique<KTwofish>(reinterpret_cast<const unsigned char*>(key)))
{
    if (mode == eClosed || !next || !next->IsOpened()) return;
    mPosition = next->GetPosition();
    mLastBlock = FindLastBlockIndex();
}

KEncryptedFile::~KEncryptedFile()
{
    FlushPending();
}

/// Writes the buffered block to the current stream, and resets the members before another stream is opened.
void KEncryptedFile::Reset()
{
    FlushPending();
    mPosition = mBaseOffset;
    mBufferedBlock = mLastTransferred = mLastBlock = -1;
    mLastDirection = eNone;
    mModified = mWriteFailed = mMetEnd = false;
}

/// Prepares a stream that has just been opened: finds its last block, and moves to the base offset. Does
/// nothing if `opened` is false. Returns `opened`.
bool KEncryptedFile::Start(bool opened)
{
    if (!opened) return false;
    mLastBlock = FindLastBlockIndex();
    KChainedFile::SetPosition(mBaseOffset);
    return true;
}

bool KEncryptedFile::Open(void* buffer, uint64_t size, bool growable)
{
    Reset();
    return Start(KChainedFile::Open(buffer, size, growable));
}

bool KEncryptedFile::Open(KFile* file)
{
    Reset();
    return Start(KChainedFile::Open(file));
}

bool KEncryptedFile::Open(const char* name, const char* mode)
{
    if (!mode) mode = "";
    const kFileMode fileMode = std::strchr(mode, 'r')   ? kFileRead
                               : std::strchr(mode, 'a') ? kFileAppend
                                                        : kFileReadWrite;
    return Open(name, fileMode, std::strchr(mode, 't') != nullptr);
}

bool KEncryptedFile::Open(const char* name, kFileMode mode, bool text)
{
    Reset();
    if (mode != kFileAppend) {
        return Start(KChainedFile::Open(name, mode == kFileRead ? mode : kFileReadWrite, text));
    }

    // First open the file with "ab", which creates it if it doesn't exist. Then open it with "r+", because
    // the layer has to read blocks and to replace the last one.
    const KString ownName(name);
    if (!KChainedFile::Open(ownName, "ab")) return false;
    KChainedFile::Close();
    if (!Start(KChainedFile::Open(ownName, text ? "r+t" : "r+b"))) return false;
    mMode = eWrite;
    SetPosition(GetBlockBoundary(mLastBlock + 1));
    return true;
}

bool KEncryptedFile::Close()
{
    const bool stored = FlushPending() && !mWriteFailed;
    mBufferedBlock = -1;
    mModified = false;
    return KChainedFile::Close() && stored;
}

void KEncryptedFile::Encrypt(const unsigned char* in, unsigned char* out) const
{
    mCipher->Encrypt(in, out, 1);
}

void KEncryptedFile::Decrypt(const unsigned char* in, unsigned char* out) const
{
    mCipher->Decrypt(in, out, 1);
}

int64_t KEncryptedFile::GetBlockBoundary(int64_t block) const
{
    return mBaseOffset + block * kBlockSize;
}

int64_t KEncryptedFile::GetNearestBlockBoundary(int64_t position) const
{
    return GetBlockBoundary(GetNearestBlockIndex(position));
}

int64_t KEncryptedFile::GetNearestBlockIndex(int64_t position) const
{
    return (position - mBaseOffset) / kBlockSize;
}

int KEncryptedFile::GetOffsetInBlock(int64_t position) const
{
    return int((position - mBaseOffset) % kBlockSize);
}

int64_t KEncryptedFile::FindLastBlockIndex()
{
    const int64_t position = KChainedFile::GetPosition();
    KChainedFile::Seek(kSeekEnd, 0);
    const int64_t size = KChainedFile::GetPosition();
    KChainedFile::SetPosition(position);
    return size <= mBaseOffset ? -1 : GetNearestBlockIndex(size - 1);
}

/// Moves the next layer to a block. Doesn't seek if the last read or write had the same direction and ended
/// just before this block. Returns false if the position can't be reached: memory files don't allow positions
/// after the end of their data.
bool KEncryptedFile::MoveTo(int64_t block, EDirection direction)
{
    if (mLastTransferred >= 0 && mLastTransferred == block - 1 && mLastDirection == direction) return true;
    KChainedFile::SetPosition(GetBlockBoundary(block));
    return KChainedFile::GetPosition() == GetBlockBoundary(block);
}

/// Reads and decrypts whole blocks, and returns their number. Ignores an incomplete block at the end of the
/// stream, because it can't be decrypted.
uint64_t KEncryptedFile::ReadBlocks(int64_t block, uint64_t count, unsigned char* dest)
{
    uint64_t done = 0;
    while (done < count && MoveTo(block + done, eReading)) {
        const uint64_t run = std::min(count - done, kRunBlocks);
        unsigned char* place = dest + done * kBlockSize;
        const uint64_t arrived = KChainedFile::Read(place, run * kBlockSize) / kBlockSize;
        mCipher->Decrypt(place, place, arrived);
        done += arrived;
        mLastTransferred = arrived == run ? block + int64_t(done) - 1 : -1;
        mLastDirection = eReading;
        if (arrived < run) break;
    }
    return done;
}

/// Writes blocks that are already encrypted.
bool KEncryptedFile::PutBlocks(int64_t block, uint64_t count, const unsigned char* cipher)
{
    if (!MoveTo(block, eWriting) || KChainedFile::Write(cipher, count * kBlockSize) != count * kBlockSize) {
        mLastTransferred = -1;
        mWriteFailed = true;
        return false;
    }
    mLastTransferred = block + int64_t(count) - 1;
    mLastDirection = eWriting;
    mLastBlock = std::max(mLastBlock, mLastTransferred);
    return true;
}

/// Encrypts and writes whole blocks, and returns their number.
uint64_t KEncryptedFile::WriteBlocks(int64_t block, uint64_t count, const unsigned char* source)
{
    uint64_t done = 0;
    const auto cipher = std::make_unique<unsigned char[]>(std::min(count, kRunBlocks) * kBlockSize);
    while (done < count) {
        const uint64_t run = std::min(count - done, kRunBlocks);
        mCipher->Encrypt(source + done * kBlockSize, cipher.get(), run);
        if (!PutBlocks(block + int64_t(done), run, cipher.get())) break;
        done += run;
    }
    return done;
}

bool KEncryptedFile::FetchBlock(int64_t block)
{
    if (block <= mLastBlock) return ReadBlocks(block, 1, mPlain) == 1;
    std::memset(mPlain, 0, sizeof(mPlain));
    return true;
}

bool KEncryptedFile::FlushBlock(int64_t block)
{
    unsigned char cipher[kBlockSize];
    Encrypt(mPlain, cipher);
    return PutBlocks(block, 1, cipher);
}

/// Writes the buffered block if it has been changed.
bool KEncryptedFile::FlushPending()
{
    if (mModified && !FlushBlock(mBufferedBlock)) return false;
    mModified = false;
    return true;
}

bool KEncryptedFile::BufferBlock(int64_t block, bool fetch)
{
    if (block == mBufferedBlock) return true;
    if (!FlushPending()) return false;
    mBufferedBlock = -1;
    if (fetch && !FetchBlock(block)) return false;
    mBufferedBlock = block;
    return true;
}

bool KEncryptedFile::ReadBlock(int64_t block, int offset, int count, void* dest)
{
    const bool pending = mModified && block == mBufferedBlock;
    if ((block > mLastBlock && !pending) || !BufferBlock(block, true)) return false;
    std::memcpy(dest, mPlain + offset, count);
    return true;
}

bool KEncryptedFile::WriteBlock(int64_t block, int offset, int count, const void* source)
{
    if (!BufferBlock(block, count < kBlockSize)) {
        mWriteFailed = true;
        return false;
    }
    std::memcpy(mPlain + offset, source, count);
    mModified = true;
    return true;
}

uint64_t KEncryptedFile::Read(void* buffer, uint64_t count)
{
    if (!buffer || mPosition < mBaseOffset) return 0;
    auto* out = static_cast<unsigned char*>(buffer);
    uint64_t left = count;
    while (left) {
        const int64_t block = GetNearestBlockIndex(mPosition);
        const int offset = GetOffsetInBlock(mPosition);
        uint64_t piece = std::min<uint64_t>(kBlockSize - offset, left);
        if (offset == 0 && left >= 2 * kBlockSize && FlushPending() && block < mLastBlock) {
            const uint64_t blocks = std::min<uint64_t>(left / kBlockSize, mLastBlock - block + 1);
            piece = ReadBlocks(block, blocks, out) * kBlockSize;
            if (!piece) break;
        } else if (!ReadBlock(block, offset, int(piece), out)) {
            break;
        }
        out += piece;
        left -= piece;
        mPosition += piece;
    }
    mMetEnd = left > 0;
    return count - left;
}

char* KEncryptedFile::ReadString(char* buffer, int size)
{
    if (size < 1) return nullptr;
    for (int i = 0; i < size - 1; ++i) {
        if (!Read(buffer + i, 1)) {
            buffer[i] = 0;
            return nullptr;
        }
        if (buffer[i] == '\n') {
            buffer[i + 1] = 0;
            return buffer;
        }
    }
    buffer[size - 1] = 0;
    return buffer;
}

uint64_t KEncryptedFile::Write(const void* data, uint64_t count)
{
    if (!data || !IsOpened() || mPosition < mBaseOffset) return 0;
    const auto* source = static_cast<const unsigned char*>(data);
    uint64_t left = count;
    while (left) {
        const int64_t block = GetNearestBlockIndex(mPosition);
        const int offset = GetOffsetInBlock(mPosition);
        uint64_t piece = std::min<uint64_t>(kBlockSize - offset, left);
        if (offset == 0 && left > 2 * kBlockSize) {
            // Write all blocks except the last one, which stays in the buffer: the next call can add data to
            // it.
            if (!FlushPending()) break;
            mBufferedBlock = -1;
            piece = WriteBlocks(block, (left - 1) / kBlockSize, source) * kBlockSize;
            if (!piece) break;
        } else if (!WriteBlock(block, offset, int(piece), source)) {
            break;
        }
        source += piece;
        left -= piece;
        mPosition += piece;
    }
    return count - left;
}

void KEncryptedFile::Seek(kSeekPos origin, int64_t offset)
{
    if (!IsOpened()) return;
    int64_t start = 0;
    if (origin == kSeekCurrent) {
        start = mPosition;
    } else if (origin == kSeekEnd) {
        FlushPending();
        KChainedFile::Seek(kSeekEnd, 0);
        start = KChainedFile::GetPosition();
    }
    int64_t target = 0;
    SetPosition(KAddOverflows(start, offset, target) ? mPosition : target);
}

int64_t KEncryptedFile::GetPosition() const
{
    if (!IsOpened()) return 0;
    return KChainedFile::GetPosition() == -1 ? -1 : mPosition;
}

void KEncryptedFile::SetPosition(int64_t offset)
{
    if (!IsOpened()) return;
    // Store write errors of the next layer in `mWriteFailed`, because `ClearError` deletes them. Check for
    // errors again after seeking, since the next layer then writes its buffered data. In the mode `eWrite`,
    // do this even if this layer hasn't written anything yet: the buffered data can be a header that was
    // written before this layer was created.
    const bool written = mMode == eWrite || mLastDirection == eWriting;
    mWriteFailed |= written && KChainedFile::GetError();
    KChainedFile::ClearError();
    KChainedFile::SetPosition(offset);
    mLastTransferred = -1;
    mMetEnd = false;
    if (KChainedFile::GetError()) {
        mWriteFailed |= written;
    } else {
        mPosition = offset;
    }
}

bool KEncryptedFile::IsOpened() const
{
    return KChainedFile::IsOpened();
}

int KEncryptedFile::GetError() const
{
    const int error = KChainedFile::GetError();
    return error || !mWriteFailed ? error : 1;
}

void KEncryptedFile::ClearError()
{
    mWriteFailed = mMetEnd = false;
    KChainedFile::ClearError();
}

bool KEncryptedFile::EndOfFile() const
{
    if (!IsOpened()) return false;
    // The next layer can be at its end although the buffered block still contains unread data.
    return mMetEnd || (KChainedFile::EndOfFile() && GetNearestBlockIndex(mPosition) > mLastBlock);
}

void KEncryptedFile::Format(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    Write(text.c_str(), text.size() + 1);
}

int KEncryptedFile::Truncate(uint64_t size)
{
    FlushPending();
    mBufferedBlock = mLastTransferred = -1;
    mModified = false;
    const int result = KChainedFile::Truncate(size);
    mLastBlock = FindLastBlockIndex();
    return result;
}

void* KEncryptedFile::GetMemoryFileInfo(uint64_t& size)
{
    FlushPending();
    return KChainedFile::GetMemoryFileInfo(size);
}

bool KEncryptedFile::Flush()
{
    const bool stored = FlushPending();
    return KChainedFile::Flush() && stored && !mWriteFailed;
}

}  // namespace zemsdk_vq_infra
