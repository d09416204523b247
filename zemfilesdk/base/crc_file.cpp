/*
 * Calculates a CRC-32 over a whole stream, and stores or checks it as the last 4 bytes. The
 * constructor fills the lookup tables that `AddToCrc` needs. `ReadCrc` passes the stream to
 * `AddToCrc` in runs, and both `Close` and `CheckCrc` build on its result. `Close` inverts this
 * result and appends it before the base class closes the stream. `CheckCrc` includes the stored
 * bytes in the calculation and compares the result with a constant.
 */
#include "zemfilesdk/base/crc_file.h"

#include <algorithm>
#include <memory>

namespace zemsdk_vq_infra {

namespace {

constexpr uint32_t kPolynomial = 0x04C11DB7;
/// The value that `ReadCrc` calculates for an intact file, which ends with its own checksum.
constexpr uint32_t kResidue = 0xC704DD7B;
constexpr uint64_t kTrailerSize = 4;
constexpr uint64_t kRunSize = 64 * 1024;

uint32_t LoadWord(const unsigned char* bytes)
{
    return uint32_t(bytes[0]) << 24 | uint32_t(bytes[1]) << 16 | uint32_t(bytes[2]) << 8 | bytes[3];
}

}  // namespace

KCrcFile::KCrcFile() : KCrcFile(0, nullptr, eClosed, true) {}

KCrcFile::KCrcFile(int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext)
    : KChainedFile(baseOffset, next, mode, ownNext)
{
    MakeCrcTable();
}

void KCrcFile::MakeCrcTable()
{
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i << 24;
        for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value >> 31 ? kPolynomial : 0);
        mCrcTable[0][i] = value;
    }
    // A byte that is followed by one more byte has the effect of the previous row after another
    // zero byte. So each row is calculated from the one before it.
    for (size_t row = 1; row < std::size(mCrcTable); ++row) {
        for (uint32_t i = 0; i < 256; ++i) {
            const uint32_t value = mCrcTable[row - 1][i];
            mCrcTable[row][i] = value << 8 ^ mCrcTable[0][value >> 24];
        }
    }
}

uint32_t KCrcFile::AddToCrc(uint32_t crc, const unsigned char* data, size_t count) const
{
    const auto& table = mCrcTable;
    const auto lookUp = [&table](uint32_t word, int bytesBehind) {
        return table[bytesBehind + 3][word >> 24] ^ table[bytesBehind + 2][word >> 16 & 0xFF] ^
               table[bytesBehind + 1][word >> 8 & 0xFF] ^ table[bytesBehind][word & 0xFF];
    };
    // Process 16 bytes at a time. Only the first 4 of them depend on the previous checksum, so the processor
    // can look up the others in parallel.
    for (; count >= 16; count -= 16, data += 16) {
        const uint32_t rest =
            lookUp(LoadWord(data + 4), 8) ^ lookUp(LoadWord(data + 8), 4) ^ lookUp(LoadWord(data + 12), 0);
        // The previous checksum affects only the first word, whose bytes have 15 to 12 bytes
        // behind them in the block.
        crc = lookUp(LoadWord(data) ^ crc, 12) ^ rest;
    }
    for (; count; --count, ++data) crc = table[0][crc >> 24 ^ *data] ^ crc << 8;
    return crc;
}

bool KCrcFile::ReadCrc(uint32_t& crc)
{
    const int64_t position = GetPosition();
    Seek(kSeekEnd, 0);
    const int64_t size = GetPosition();
    SetPosition(0);

    crc = 0xFFFFFFFF;
    uint64_t left = std::max<int64_t>(size, 0);
    const auto run = std::make_unique<unsigned char[]>(kRunSize);
    while (left) {
        const uint64_t count = Read(run.get(), std::min(left, kRunSize));
        // If the stream ends early, `left` stays above 0, and the function returns false.
        if (!count) break;
        crc = AddToCrc(crc, run.get(), count);
        left -= count;
    }
    SetPosition(position);
    return size >= 0 && !left;
}

bool KCrcFile::CheckCrc()
{
    uint32_t crc = 0;
    return mMode == eRead && ReadCrc(crc) && crc == kResidue;
}

bool KCrcFile::Close()
{
    bool stored = true;
    if (mMode == eWrite) {
        uint32_t crc = 0;
        stored = ReadCrc(crc);
        if (stored) {
            // For an empty stream, `crc` is still 0xFFFFFFFF here, so the trailer consists of four
            // zero bytes.
            crc = ~crc;
            const unsigned char trailer[kTrailerSize] = {
                static_cast<unsigned char>(crc >> 24), static_cast<unsigned char>(crc >> 16),
                static_cast<unsigned char>(crc >> 8), static_cast<unsigned char>(crc)};
            Seek(kSeekEnd, 0);
            stored = Write(trailer, kTrailerSize) == kTrailerSize;
        }
    }
    // The base class comes first in this expression, so that the stream is closed even if the
    // checksum couldn't be stored.
    return KChainedFile::Close() && stored;
}

}  // namespace zemsdk_vq_infra
