#pragma once

#include <cstdint>
#include <cstring>
#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Buffers the last bytes of a file that is being written, so that they can still be changed in memory. This
/// is for the headers of records, which contain sizes that are known only when the record is complete. If a
/// header is no longer in the buffer, it is changed in the file.
///
/// While a file is attached, other code must not write to the file or change its position. If other code has
/// to do this, call `Flush` before and `Attach` afterwards. The window remembers an error until the next call
/// of `Attach`.
class ZEMSDK_API KZemWriteWindow {
public:
    /// Starts writing at the current position of the file. Forgets earlier errors.
    void Attach(KChainedFile* file);
    /// Writes the buffered bytes to the file, and detaches the file. Returns false if any write since
    /// `Attach` has failed.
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
    /// Replaces bytes that have already been written. Does nothing if some of the bytes haven't been written
    /// yet.
    void Patch(int64_t position, const void* data, uint32_t size)
    {
        if (position >= mStart && position + size <= GetPosition()) {
            std::memcpy(mBytes.get() + (position - mStart), data, size);
        } else {
            PatchFile(position, data, size);
        }
    }
    int64_t GetPosition() const { return mStart + (mNext - mBytes.get()); }

    /// Writes the buffered bytes to the file. The position of the file is then after these bytes. Returns
    /// false if any write since `Attach` has failed.
    bool Flush();
    bool HasFailed() const { return mFailed; }

private:
    void WriteLong(const void* data, uint64_t size);
    void PatchFile(int64_t position, const void* data, uint32_t size);
    void Put(const void* data, uint64_t size);

    KChainedFile* mFile = nullptr;
    /// The file position to which the buffered bytes will be written. This is also the current position of
    /// `mFile`.
    int64_t mStart = 0;
    std::unique_ptr<char[]> mBytes;
    char* mNext = nullptr;
    char* mEnd = nullptr;
    bool mFailed = false;
};

}  // namespace zemsdk_vq_infra
