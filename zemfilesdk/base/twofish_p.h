#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The Twofish cipher with a 128-bit key. Encrypts each block independently of the others.
class ZEMSDK_API KTwofish {
public:
    enum { kBlockSize = 16, kKeySize = 16 };

    /// The order of the bytes in a word. Encrypted files use `eFileOrder`, which isn't the order of the
    /// Twofish standard. So other Twofish implementations can't decrypt these files.
    enum EByteOrder { eFileOrder, eStandardOrder };

    explicit KTwofish(const unsigned char* key, EByteOrder order = eFileOrder);

    /// `Encrypt` and `Decrypt` read `blocks` blocks of `kBlockSize` bytes from `in`, and write the results to
    /// `out`. `in` and `out` can be the same pointer.
    void Encrypt(const unsigned char* in, unsigned char* out, size_t blocks) const;
    void Decrypt(const unsigned char* in, unsigned char* out, size_t blocks) const;

private:
    uint32_t Mix(uint32_t word) const;
    uint32_t Load(const unsigned char* bytes) const;
    void Store(uint32_t word, unsigned char* bytes) const;

    EByteOrder mOrder;
    uint32_t mRoundKeys[40];
    /// Lookup tables for `Mix`, one for each byte of a word, beginning with the lowest byte. They combine the
    /// key-dependent S-boxes with the MDS matrix.
    uint32_t mBoxes[4][256];
};

}  // namespace zemsdk_vq_infra
