#pragma once

#include <memory>

#include "zemfilesdk/export.h"
#include "zemfilesdk/zemioplugins/native/reader_native.h"

namespace zemsdk_vq_infra {

class KZemImporter;
class KZemReaderZem7Impl;

/// Reads native files of version 7. Hosts usually use this class through `KZemImporter`.
class ZEMSDK_API KZemReaderZem7 : public KZemReaderNative {
public:
    KZemReaderZem7(KZemSdkManager& manager, KZemImporter& importer, int pluginID);
    /// Closes the file if it is still open.
    ~KZemReaderZem7() override;

private:
    native::KReaderState& GetState() override;

    std::unique_ptr<KZemReaderZem7Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
