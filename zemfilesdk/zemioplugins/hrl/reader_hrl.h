#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra {

/// Reads HRL drawings. Creates meshes for 3DFACE entities, for POLYLINE entities that are polyface meshes,
/// and for the blocks that INSERT entities place in the drawing. Each color becomes a material.
///
/// Hosts usually use this class through `KZemImporter`. The import options are in the IO settings, at
/// "Import|AdvOptGrp|Hrl".
class ZEMSDK_API KZemReaderHrl : public KZemReader {
public:
    KZemReaderHrl(KZemSdkManager& manager, int pluginID);
    /// Closes the file if it is open.
    ~KZemReaderHrl() override;

    using KZemReader::FileOpen;

    bool FileOpen(char* fileName) override;
    bool FileClose() override;
    bool IsFileOpen() override;

    /// Returns null: the options are in the IO settings (`KZemIOSettings`).
    KZemStreamOptions* GetReadOptions(bool parseFile = true) override;
    /// Adds the content of the drawing to the scene. The message (`GetMessage`) names entities that were
    /// skipped, and blocks that are incomplete or in the wrong position. If an error occurs, the function
    /// returns false, and the scene keeps the content that was read before the error. `GetLastErrorString`
    /// then describes the error, usually with its line number.
    bool Read(KZemDocument* document, KZemStreamOptions* options) override;

private:
    FILE* mFile = nullptr;
};

}  // namespace zemsdk_vq_infra
