#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/reader_native.h"

namespace zemsdk_vq_infra {

class KZemImporter;
class KZemReaderZem6Impl;

/// Reads native files of version 6. Hosts usually use this class through `KZemImporter`.
class ZEMSDK_API KZemReaderZem6 : public KZemReaderNative {
public:
    KZemReaderZem6(KZemSdkManager& manager, KZemImporter& importer, int pluginID);
    /// Closes the file if it is still open.
    ~KZemReaderZem6() override;

    using KZemReaderNative::FileOpen;
    /// Opens a stream. The stream still belongs to the caller.
    bool FileOpen(KFile* stream) override;
    void PluginReadParameters(KZemObject& parameters) override;

private:
    friend class KZemReaderZem6Impl;

    native::KReaderState& GetState() override;

    std::unique_ptr<KZemReaderZem6Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
