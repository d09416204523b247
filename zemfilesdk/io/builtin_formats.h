#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/io_plugin_registry.h"

namespace zemsdk_vq_infra {

/// The forms in which the native writers write.
enum EZemFileMode : int32_t {
    eZemFileAscii = 0,
    eZemFileBinary = 1,
    eZemFileEncrypted = 2,
};

/// Ties a row of the library's table of formats to the class that reads or writes it. Records are static, one
/// in each class's own source:
///
///     static KZemFormatBinding sBinding("KZemReaderZem7", &CreateReader);
///
/// The readers are "KZemReaderZem" (versions before 6), "KZemReaderZem6", "KZemReaderZem7", "KZemReaderHrl",
/// "KZemReaderObj", "KZemReaderWXS" and "KZemReaderCollada"; the writers "KZemWriterZem6" and
/// "KZemWriterZem7", which take a file mode, "KZemWriterHrl", "KZemWriterWXS", "KZemWriterObj" and
/// "KZemWriterCollada". A row without a record keeps its id, texts and options, and makes nothing.
/// "KZemWriterZem", with a file mode too, has no row: it writes into files that the host has created.
class ZEMSDK_API KZemFormatBinding {
public:
    using CreateNativeWriterFunction = KZemWriter* (*)(KZemSdkManager& manager, KZemExporter& exporter,
                                                       EZemFileMode mode, int pluginID);

    /// While two records serve a class, the later one counts.
    KZemFormatBinding(const char* className, KZemIOPluginRegistry::CreateReaderFunction create);
    KZemFormatBinding(const char* className, KZemIOPluginRegistry::CreateWriterFunction create);
    KZemFormatBinding(const char* className, CreateNativeWriterFunction create);
    ~KZemFormatBinding();
    KZemFormatBinding(const KZemFormatBinding&) = delete;
    KZemFormatBinding& operator=(const KZemFormatBinding&) = delete;

    // A new object of the class; null when no record of that kind serves it.

    static KZemReader* CreateReader(const char* className, KZemSdkManager& manager, KZemImporter& importer,
                                    int subID, int pluginID);
    static KZemWriter* CreateWriter(const char* className, KZemSdkManager& manager, KZemExporter& exporter,
                                    int subID, int pluginID);
    static KZemWriter* CreateNativeWriter(const char* className, KZemSdkManager& manager,
                                          KZemExporter& exporter, EZemFileMode mode, int pluginID);

private:
    explicit KZemFormatBinding(const char* className);
    static const KZemFormatBinding* Find(const char* className);

    const char* mClassName;
    KZemIOPluginRegistry::CreateReaderFunction mCreateReader = nullptr;
    KZemIOPluginRegistry::CreateWriterFunction mCreateWriter = nullptr;
    CreateNativeWriterFunction mCreateNativeWriter = nullptr;
    KZemFormatBinding* mNext;
};

}  // namespace zemsdk_vq_infra
