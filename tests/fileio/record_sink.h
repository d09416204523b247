#pragma once

#include <string>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine_p.h"

namespace zemsdk_vq_infra {

/// Converts a readable notation to bytes. The notation consists of hexadecimal pairs, strings in single
/// quotes, and 32-bit numbers with the lowest byte first (`#42`) or last (`>42`).
inline std::string Bytes(const std::string& text)
{
    std::string bytes;
    for (size_t i = 0; i < text.size();) {
        if (text[i] == ' ') {
            ++i;
        } else if (text[i] == '\'') {
            const size_t end = text.find('\'', i + 1);
            bytes += text.substr(i + 1, end - i - 1);
            i = end + 1;
        } else if (text[i] == '#' || text[i] == '>') {
            size_t length = 0;
            const uint32_t value = std::stoul(text.substr(i + 1), &length);
            for (int j = 0; j < 4; ++j) bytes += char(value >> 8 * (text[i] == '#' ? j : 3 - j));
            i += 1 + length;
        } else {
            bytes += char(std::stoi(text.substr(i, 2), nullptr, 16));
            i += 2;
        }
    }
    return bytes;
}

enum ERecordForm { eLittleEndian, eBigEndian, eAscii };

/// An engine that writes records into memory, after 16 bytes that represent the header of the file.
class RecordSink {
public:
    explicit RecordSink(ERecordForm form = eLittleEndian, int version = 7000)
        : mState(KZemEnginePrivate::Of(mFile))
    {
        mState.ProjectReset();
        mState.mFile->Open(nullptr, 0, true);
        mState.mFile->Write("0123456789ABCDEF", 16);
        mState.mWindow.Attach(mState.mFile);
        mState.mBinary = form != eAscii;
        mState.mSwap = form == eBigEndian;
        mFile.Zem7Support(version >= 7000);
    }
    ~RecordSink()
    {
        uint64_t size = 0;
        void* block = mFile.GetMemoryFileInfo(size);
        mState.CloseFile();
        ZemSdkFree(block);
    }

    KZem* operator->() { return &mFile; }
    KZem& operator*() { return mFile; }
    KZemEnginePrivate& State() { return mState; }

    /// Returns the bytes that were written after the header.
    std::string Content()
    {
        uint64_t size = 0;
        const auto* block = static_cast<const char*>(mFile.GetMemoryFileInfo(size));
        return std::string(block + 16, size - 16);
    }

    /// Ends the list of top-level records, and returns the same as `Content`.
    std::string Finish()
    {
        mState.BinaryWriteBlockEnd();
        return Content();
    }

private:
    KZem mFile;
    KZemEnginePrivate& mState;
};

}  // namespace zemsdk_vq_infra
