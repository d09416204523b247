#pragma once

#include "zemfilesdk/base/file.h"

namespace zemsdk_vq_infra {

/// A layer of a stream. It passes each call to the next layer, and the last layer passes it to a file.
///
/// The functions correspond to those of `KFile`. Derived classes transform the data, for example to encrypt
/// it. If the last layer has never been opened, it behaves like a closed file.
class ZEMSDK_API KChainedFile {
public:
    enum EMode : int { eClosed = 0, eRead = 1, eWrite = 2 };

    KChainedFile();
    /// `baseOffset` is the position in the next layer where the data of this layer starts. If `ownNext` is
    /// true, the destructor deletes `next`.
    KChainedFile(int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);
    virtual ~KChainedFile();
    KChainedFile(const KChainedFile&) = delete;
    KChainedFile& operator=(const KChainedFile&) = delete;

    /// Opens a block of memory, like `KMemoryFile::Open`. The mode is then `eRead`, although you can also
    /// write to the block.
    virtual bool Open(void* buffer, uint64_t size, bool growable);
    /// Passes all further calls to `file`. The caller owns this file, and must keep it until the layer is
    /// destroyed or opens another file. If a function of `file` throws an exception, the layer catches it and
    /// reports an error instead.
    virtual bool Open(KFile* file);
    virtual bool Open(const char* name, const char* mode);
    virtual bool Open(const char* name, kFileMode mode, bool text);
    /// Returns false if written data couldn't be stored, or if no file was open.
    virtual bool Close();

    virtual uint64_t Read(void* buffer, uint64_t count);
    virtual char* ReadString(char* buffer, int size);
    virtual uint64_t Write(const void* data, uint64_t count);

    virtual void Seek(kSeekPos origin, int64_t offset);
    virtual int64_t GetPosition() const;
    virtual void SetPosition(int64_t offset);

    virtual bool IsOpened() const;
    virtual const KString& GetFullFileName() const;
    virtual int GetError() const;
    virtual void ClearError();
    virtual bool EndOfFile() const;

    /// Writes text like `fprintf`, but always with a dot as the decimal separator.
    virtual void Format(const char* format, ...) ZEMSDK_PRINTF(2, 3);
    virtual int Truncate(uint64_t size);
    virtual void* GetMemoryFileInfo(uint64_t& size);
    /// Writes all buffered data. Returns false if written data couldn't be stored, or if no file is open.
    virtual bool Flush();

protected:
    int64_t mBaseOffset;
    KChainedFile* mNext;
    EMode mMode;

private:
    void AttachFile(KFile* file, bool own);
    template <class Ask, class Answer>
    Answer AskFile(Ask ask, Answer failure) const;

    bool mOwnNext;
    KFile* mFile = nullptr;
    bool mOwnFile = true;
    mutable bool mHasThrown = false;
};

}  // namespace zemsdk_vq_infra
