#pragma once

#include "zemfilesdk/base/file.h"

namespace zemsdk_vq_infra {

/// A layer of a stream: it passes every operation to the layer below, or, at the bottom, to a file.
///
/// Layers that transform the data derive from it and sit above the bottom one. A bottom layer that was never
/// opened answers like a closed file.
class ZEMSDK_API KChainedFile {
public:
    enum EMode : int { eClosed = 0, eRead = 1, eWrite = 2 };

    KChainedFile();
    /// `baseOffset` is where the data of this layer begin in the stream below. An owned layer below is
    /// deleted with this one.
    KChainedFile(int64_t baseOffset, KChainedFile* next, EMode mode, bool ownNext);
    virtual ~KChainedFile();
    KChainedFile(const KChainedFile&) = delete;
    KChainedFile& operator=(const KChainedFile&) = delete;

    /// Works on a block of memory (see `KMemoryFile::Open`). The mode is reading, also when the block is
    /// written to.
    virtual bool Open(void* buffer, uint64_t size, bool growable);
    /// Works on the caller's file, which stays the caller's and must outlive the layer's use of it. What it
    /// throws is a failure like any other: nothing flies through code that holds a file half read or written.
    virtual bool Open(KFile* file);
    virtual bool Open(const char* name, const char* mode);
    virtual bool Open(const char* name, kFileMode mode, bool text);
    /// False when something written could not be stored.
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

    /// Writes formatted text of any length, without its terminator, with numbers as in the "C" locale.
    virtual void Format(const char* format, ...) __attribute__((format(printf, 2, 3)));
    virtual int Truncate(uint64_t size);
    virtual void* GetMemoryFileInfo(uint64_t& size);
    /// Hands everything written to the system: false when it could not be stored.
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
