#pragma once

#include <cstdio>
#include <memory>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

struct KZemWriterColladaPrivate;

/// Writes a scene as a Collada 1.4 file. Hosts usually use `KZemExporter` instead of this class. The options
/// are in `KZemIOSettings`, under "Export|AdvOptGrp|Collada".
///
/// `Write` leaves the scene unchanged, except that it copies materials from layer elements to the nodes (see
/// `KZemScene::ConnectMaterials`).
///
/// `Write` reports errors and warnings, for example about content that isn't written, to the SDK manager's
/// user notification. To get them, read the details of its entry "Reading or writing file.". `GetMessage`
/// returns a shorter text for users.
class ZEMSDK_API KZemWriterCollada : public KZemWriter {
public:
    KZemWriterCollada(KZemSdkManager& manager, int pluginID);
    ~KZemWriterCollada() override;

    using KZemWriter::FileCreate;
    /// Creates the file and missing folders in its path. Replaces an existing file. Returns false if the file
    /// can't be created.
    bool FileCreate(char* name) override;
    bool FileClose() override;
    bool IsFileOpen() override;
    /// Returns null, since the options are in `KZemIOSettings`.
    KZemStreamOptions* GetWriteOptions() override;
    /// Writes the scene `document` to the file and ignores `options`. Returns false if writing fails, for
    /// example because the disk is full.
    bool Write(KZemDocument* document, KZemStreamOptions* options) override;
    /// Changes the names in the scene to names that Collada supports, and copies materials from layer
    /// elements to the nodes. `Write` calls this function, and restores the names at the end.
    bool PreprocessScene(KZemScene& scene) override;
    /// Does nothing and returns false.
    bool PostprocessScene(KZemScene& scene) override;

    void AddNotificationError(const KString& text);
    void AddNotificationWarning(const KString& text);

private:
    FILE* mFile = nullptr;
    KString mFileName;
    /// The state of the current export. `PreprocessScene` creates it, and `Write` destroys it at the end.
    std::unique_ptr<KZemWriterColladaPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
