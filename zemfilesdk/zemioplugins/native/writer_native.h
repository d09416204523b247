#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {
class KWriterState;
}

/// The encoding of a native file. Encrypted files are binary too.
enum EZemFileMode : int32_t {
    eZemFileAscii = 0,
    eZemFileBinary = 1,
    eZemFileEncrypted = 2,
};

/// Base class of the writers for all versions of the native format.
class ZEMSDK_API KZemWriterNative : public KZemWriter {
public:
    using KZemWriter::FileCreate;
    using KZemWriter::Write;

    KZemWriterNative(KZemSdkManager& manager, int pluginID) : KZemWriter(manager, pluginID) {}

    bool FileCreate(char* fileName) override;
    /// Returns false if no file is open, or if any data could not be written.
    bool FileClose() override;
    /// Returns true after `FileCreate`, even if that has failed, until `FileClose` is called.
    bool IsFileOpen() override;

    /// Returns new options, which the caller destroys.
    KZemStreamOptions* GetWriteOptions() override;

    /// Returns new options, which the caller destroys. Ignores `file`.
    virtual KZemStreamOptions* GetWriteOptions(KZem* file);
    /// Writes the document into `file`, which the caller creates and closes. If `file` is null, writes into
    /// the file that `FileCreate` has created.
    ///
    /// Unlike the function without `file`, doesn't call `PreprocessScene` and doesn't notify plug-ins.
    virtual bool Write(KZemDocument* document, KZemStreamOptions* options, KZem* file) = 0;

private:
    virtual native::KWriterState& GetState() = 0;
};

}  // namespace zemsdk_vq_infra
