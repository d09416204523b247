#pragma once

#include "zemfilesdk/base/chained_file.h"

namespace zemsdk_vq_infra {

/// A layer that guards a whole file with a checksum in its last 4 bytes.
///
/// The checksum is CRC-32 with the polynomial 0x04C11DB7, most significant bit first, complemented, and
/// stored most significant byte first. It covers the stream from its first byte, whatever the base offset.
class ZEMSDK_API KCrcFile : public KChainedFile {
public:
    KCrcFile();
    KCrcFile(int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);

    /// In write mode, first appends the checksum of all that the file holds; the stream must be readable too.
    bool Close() override;

    /// Whether the checksum is intact; always false unless the layer was opened for reading. The position
    /// stays.
    bool CheckCrc();

private:
    void MakeCrcTable();
    uint32_t AddToCrc(uint32_t crc, const unsigned char* data, size_t count) const;
    bool ReadCrc(uint32_t& crc);

    /// Row n holds what a byte does to the sum when n more bytes follow it.
    uint32_t mCrcTable[16][256];
};

}  // namespace zemsdk_vq_infra
