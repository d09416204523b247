#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFile;

/// Reads and writes a file on disk. Each function does what the function with the same name in `KFile` does,
/// but isn't virtual.
class ZEMSDK_API KZemFile {
public:
    enum eFileMode : int { eRead = 0, eWrite = 1, eReadWrite = 2, eAppend = 3 };
    enum eSeekPos : int { eSeekBegin = 0, eSeekCurrent = 1, eSeekEnd = 2 };

    KZemFile();
    virtual ~KZemFile();
    KZemFile(const KZemFile&) = delete;
    KZemFile& operator=(const KZemFile&) = delete;

    bool Open(const char* name, const char* mode);
    bool Open(const char* name, eFileMode mode, bool text);
    bool Close();

    uint64_t Read(void* buffer, uint64_t count);
    char* ReadString(char* buffer, int size);
    int32_t ReadInt32(int32_t* out, bool swap = false);
    uint32_t ReadUInt32(uint32_t* out, bool swap = false);
    int16_t ReadInt16(int16_t* out, bool swap = false);
    uint16_t ReadUInt16(uint16_t* out, bool swap = false);
    char ReadChar(char* out);
    unsigned char ReadUChar(unsigned char* out);
    uint64_t Write(const void* data, uint64_t count);

    void Seek(eSeekPos origin, int64_t offset);
    int64_t GetPosition() const;
    void SetPosition(int64_t offset);

    bool IsOpened() const;
    const char* GetFullFileName() const;
    eFileMode GetFileMode() const;
    int GetError() const;
    void ClearError();
    bool EndOfFile() const;

    /// Writes formatted text of any length. Numbers have a decimal point in any locale.
    void Format(const char* format, ...) ZEMSDK_PRINTF(2, 3);
    int Truncate(uint64_t size);

    /// Passes all written data to the system. Returns false if the data can't be stored, for example because
    /// the disk is full.
    bool Flush();

    /// Deletes a file. Returns 0 if this succeeds.
    static int Remove(const char* name);
    /// Renames a file. Returns 0 if this succeeds.
    static int Rename(const char* oldName, const char* newName);

private:
    std::unique_ptr<KFile> mFile;
};

}  // namespace zemsdk_vq_infra
