#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {
class KWriterState;
}

/// The forms in which the native writers write.
enum EZemFileMode : int32_t {
    eZemFileAscii = 0,
    eZemFileBinary = 1,
    eZemFileEncrypted = 2,
};

/// What the writers of all native versions have in common.
class ZEMSDK_API KZemWriterNative : public KZemWriter {
public:
    using KZemWriter::FileCreate;
    using KZemWriter::KZemWriter;
    using KZemWriter::Write;

    bool FileCreate(char* fileName) override;
    /// False when anything written was lost.
    bool FileClose() override;
    /// True also after a creation that failed.
    bool IsFileOpen() override;

    /// New options, which the caller destroys.
    KZemStreamOptions* GetWriteOptions() override;

    /// The same; the file is not looked at.
    virtual KZemStreamOptions* GetWriteOptions(KZem* file);
    /// The sections alone, without events and preparation, into a file that the caller has created; null
    /// stands for the writer's own.
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) = 0;

private:
    virtual native::KWriterState& GetState() = 0;
};

}  // namespace zemsdk_vq_infra
