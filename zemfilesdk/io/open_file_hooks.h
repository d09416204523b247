#pragma once

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZem;
class KZemDocument;
class KZemReader;
class KZemStreamOptions;
class KZemWriter;

/// How an importer and an exporter work on a native file that the host has opened itself. The native formats
/// set these before `main` begins. The reader and the writer come from `KZemFormatBinding`: "KZemReaderZem"
/// and "KZemWriterZem". Errors and messages are then in those; other readers and writers give null or false.
struct KZemOpenFileHooks {
    /// New options with what the file tells of its takes and its scene; the caller destroys them.
    KZemStreamOptions* (*mGetReadOptions)(KZemReader& reader, KZem& file) = nullptr;
    bool (*mRead)(KZemReader& reader, KZemDocument& document, KZemStreamOptions& options,
                  KZem& file) = nullptr;
    /// Writes the options into the summary of the reader's own file.
    bool (*mUpdateReadOptions)(KZemReader& reader, KZemStreamOptions& options) = nullptr;
    KZemStreamOptions* (*mGetWriteOptions)(KZemWriter& writer, KZem& file) = nullptr;
    bool (*mWrite)(KZemWriter& writer, KZemDocument& document, KZemStreamOptions& options,
                   KZem& file) = nullptr;
};

extern ZEMSDK_API KZemOpenFileHooks gZemOpenFileHooks;

}  // namespace zemsdk_vq_infra
