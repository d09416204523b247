#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/builtin_formats.h"

namespace zemsdk_vq_infra {

/// The create callbacks of the native format, which has a class for each version.
struct KZemNativeFormats {
    /// The reader for the version of the importer's file; null when it has none that the library reads.
    static KZemReader* CreateReader(KZemSdkManager& manager, KZemImporter& importer, int subID, int pluginID);
    /// A writer of the class, in the file mode of the sub-format.
    static KZemWriter* CreateWriter(const char* className, KZemSdkManager& manager, KZemExporter& exporter,
                                    int subID, int pluginID);
};

/// The file that the native readers and writers mean by a name. They clean it as a text, so ".." behind a
/// link doesn't lead where the system would take it.
KString KZemResolveNativeName(const char* fileName);

/// Whether the open main section of a file from version 6 on has its nodes at the top, as files before that
/// do.
bool KZemHasOlderLayout(const KZem& file);

struct KZemNativeProbe {
    /// Null when no reader takes the file.
    const char* mReaderClass = nullptr;
    /// Also of a file that is too new; 0 for one that is missing or damaged.
    int mMajorVersion = 0;
};

/// Looks at the header and the outermost records of the named file or, without a name, of the stream, which
/// stays open and is rewound.
ZEMSDK_API KZemNativeProbe KZemProbeNativeFile(const char* fileName, KFile* stream);

}  // namespace zemsdk_vq_infra
