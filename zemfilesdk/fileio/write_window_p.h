// zemfilesdk/fileio/write_window_p.h
#pragma once

#include <cstdint>
#include <vector>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The end of a file that is being written, held in memory, so that the head of a record can be completed
/// without a move in the file. What no longer fits goes to the file; a head that lies there already is
/// completed there.
///
/// A failure is kept: later moves of the position don't wipe it out.
class ZEMSDK_API KZemWriteWindow {
public:
    /// Starts at the file's current position.
    void Attach(KChainedFile* file);
    /// Hands everything to the file and lets go of it. False when anything was lost since `Attach`.
    bool Detach();

    void Write(const void* data, uint64_t size);
    /// Replaces bytes that were written before.
    void Patch(int64_t position, const void* data, uint32_t size);
    int64_t GetPosition() const { return mStart + int64_t(mBytes.size()); }

    /// Hands what it holds to the file, which is then at `GetPosition`.
    bool Flush();
    bool HasFailed() const { return mFailed; }

private:
    KChainedFile* mFile = nullptr;
    int64_t mStart = 0;
    std::vector<char> mBytes;
    bool mFailed = false;
};

}  // namespace zemsdk_vq_infra
