#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The end of a file that is being written, held in memory, so that the head of a record can be completed
/// without a move in the file. What no longer fits goes to the file; a head that lies there already is
/// completed there.
///
/// While it is attached, nobody else writes to the file or moves its position, unless `Flush` came before and
/// `Attach` follows. A failure is kept: later moves of the position don't wipe it out.
class ZEMSDK_API KZemWriteWindow {
public:
    /// Starts at the file's current position. A failure from before is forgotten.
    void Attach(KChainedFile* file);
    /// Hands everything to the file and lets go of it. False when anything was lost since `Attach`.
    bool Detach();
    bool IsAttached() const { return mFile != nullptr; }

    void Write(const void* data, uint64_t size)
    {
        if (size < uint64_t(mEnd - mNext)) {
            std::memcpy(mNext, data, size);
            mNext += size;
        } else {
            WriteLong(data, size);
        }
    }
    /// Replaces bytes that were written before. Those that never were stay unwritten.
    void Patch(int64_t position, const void* data, uint32_t size)
    {
        if (position >= mStart && position + size <= GetPosition()) {
            std::memcpy(mBytes.get() + (position - mStart), data, size);
        } else {
            PatchFile(position, data, size);
        }
    }
    int64_t GetPosition() const { return mStart + (mNext - mBytes.get()); }

    /// Hands what it holds to the file, which is then at `GetPosition`.
    bool Flush();
    bool HasFailed() const { return mFailed; }

private:
    void WriteLong(const void* data, uint64_t size);
    void PatchFile(int64_t position, const void* data, uint32_t size);
    void Put(const void* data, uint64_t size);

    KChainedFile* mFile = nullptr;
    /// Where the held bytes begin in the file, which stands there.
    int64_t mStart = 0;
    std::unique_ptr<char[]> mBytes;
    char* mNext = nullptr;
    char* mEnd = nullptr;
    bool mFailed = false;
};

}  // namespace zemsdk_vq_infra
