#pragma once

#include <cstddef>
#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The Twofish cipher with a key of 128 bits, on blocks that stand each for itself.
class ZEMSDK_API KTwofish {
public:
    enum { kBlockSize = 16, kKeySize = 16 };

    /// Enciphered files use an order of bytes of their own, for the words of a block and inside the
    /// key-dependent function; their content differs from what the standard gives.
    enum EByteOrder { eFileOrder, eStandardOrder };

    explicit KTwofish(const unsigned char* key, EByteOrder order = eFileOrder);

    /// `in` and `out` may be the same place.
    void Encrypt(const unsigned char* in, unsigned char* out, size_t blocks) const;
    void Decrypt(const unsigned char* in, unsigned char* out, size_t blocks) const;

private:
    uint32_t Mix(uint32_t word) const;
    uint32_t Load(const unsigned char* bytes) const;
    void Store(uint32_t word, unsigned char* bytes) const;

    EByteOrder mOrder;
    uint32_t mRoundKeys[40];
    /// What each byte of a word, the lowest first, adds to the result of the key-dependent function.
    uint32_t mBoxes[4][256];
};

}  // namespace zemsdk_vq_infra
