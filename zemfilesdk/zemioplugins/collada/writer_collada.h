#pragma once

#include <cstdio>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

struct KZemWriterColladaPrivate;

/// Writes a scene as a Collada 1.4 document. Hosts usually reach it through `KZemExporter`; its options stand
/// under "Export|AdvOptGrp|Collada" of the IO settings.
///
/// Afterwards the scene is what it was before, names included. What isn't written is told as details of the
/// entry "Reading or writing file." of the manager's user notification.
class ZEMSDK_API KZemWriterCollada : public KZemWriter {
public:
    KZemWriterCollada(KZemSdkManager& manager, int pluginID);
    ~KZemWriterCollada() override;

    using KZemWriter::FileCreate;
    /// Makes the folders that are missing.
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override;
    /// Null: the options are those of the IO settings.
    KZemStreamOptions* GetWriteOptions() override;
    /// False also when the document could not be stored.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Encodes the names. `Write`, which calls it, gives the scene its own back.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing, and answers false.
    bool PostprocessScene(KZemScene& scene) override;

    void AddNotificationError(const KString& text);
    void AddNotificationWarning(const KString& text);

private:
    FILE* mFile = nullptr;
    KString mFileName;
    /// Of one document: there from `PreprocessScene` until `Write` ends.
    std::unique_ptr<KZemWriterColladaPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
