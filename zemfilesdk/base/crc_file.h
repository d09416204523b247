#pragma once

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

/// A layer that protects a file with a checksum, which is stored in the last 4 bytes of the file.
///
/// The checksum is a CRC-32 with the polynomial 0x04C11DB7. It starts with 0xFFFFFFFF, processes the most
/// significant bit of each byte first, and is inverted at the end. It is stored with the most significant
/// byte first. It covers the whole stream, including data before the base offset.
class ZEMSDK_API KCrcFile : public KChainedFile {
public:
    KCrcFile();
    KCrcFile(int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);

    /// In write mode, appends the checksum before closing the stream. To calculate the checksum, `Close`
    /// reads the whole stream. So the file must also be open for reading, otherwise `Close` returns false.
    bool Close() override;

    /// Whether the content of the file matches its checksum. Always returns false if the mode isn't `eRead`.
    /// Doesn't change the position.
    bool CheckCrc();

private:
    void MakeCrcTable();
    uint32_t AddToCrc(uint32_t crc, const unsigned char* data, size_t count) const;
    bool ReadCrc(uint32_t& crc);

    /// Row n contains the effect of each byte value on the checksum if the byte is followed by n more bytes.
    uint32_t mCrcTable[16][256];
};

}  // namespace zemsdk_vq_infra
