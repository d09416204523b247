#pragma once

// The steps of a write that every version has.

#include <memory>
#include <vector>

#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {
class KZemTexture;
}

namespace zemsdk_vq_infra::native {

/// With the text of the engine when it has one.
void ReportWriteError(const KZem& file, KZemWriter::EError id, KError& error);
void ReportCreationError(const KZem& file, KError& error);

/// False, with the error set, also for null and when anything written was lost.
bool CloseWrittenFile(std::unique_ptr<KZem> file, KError& error);

/// By the export options. The message tells when the form of the file has none.
void WritePassword(KZem& file, KString& message);

/// Names the nodes in the message whose attributes belong to other documents and so have no records.
void NameNodesWithForeignAttributes(KZemDocument& document, KString& message);

/// Gives textures and lights their videos, which stay. Cameras that only name the file of their background
/// have a texture for it until the write ends.
class KConnectedMedia {
public:
    explicit KConnectedMedia(KZemDocument& document);
    KConnectedMedia(const KConnectedMedia&) = delete;
    KConnectedMedia& operator=(const KConnectedMedia&) = delete;
    ~KConnectedMedia();

private:
    std::vector<KZemTexture*> mBackgrounds;
};

/// Whether everything so far is in the file; false with the error set.
ZEMSDK_API bool CheckWrittenFile(const KZem& file, KError& error);

/// An export option that doesn't exist is on.
bool IsExported(const char* option);

}  // namespace zemsdk_vq_infra::native
