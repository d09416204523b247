#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

/// Reads the faces, polyface meshes and inserted blocks of an HRL drawing, with one material for each colour.
/// Hosts usually reach it through `KZemImporter`; its options stand under "Import|AdvOptGrp|Hrl".
class ZEMSDK_API KZemReaderHrl : public KZemReader {
public:
    KZemReaderHrl(KZemSdkManager& manager, int pluginID);
    /// Closes an open file.
    ~KZemReaderHrl() override;

    using KZemReader::FileOpen;

    bool FileOpen(char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Null: the options are in the IO settings.
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// Adds to the scene, which after a failure keeps what was built. The message tells what was passed over.
    /// The error of a file that can't be read names the line; the message ends with it.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

private:
    FILE* mFile = nullptr;
};

}  // namespace zemsdk_vq_infra
