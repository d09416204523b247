#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemSdkManager;

/// Writes asset libraries: alone, together with copies of the files that they name, or packed into one zip
/// archive with them, which `KZemAssetReader` unpacks.
///
/// ```
/// KZemAssetWriter writer(*manager);
/// if (!writer.WritePackagedReferenceLibrary(library, "wood.zpk")) puts(writer.GetLastErrorString());
/// ```
///
/// Files that aren't found or can't be copied make messages (`KZemSdkManager::GetMessageEmitter`), not
/// failures. Only the files of the members are copied, not those of libraries inside the library.
class ZEMSDK_API KZemAssetWriter {
public:
    /// Of a package. After the write of a library the record is that of the exporter.
    enum EError : int32_t {
        eNoError = -1,
        ePackageNotCreated = 0,
        eFilesNotListed,
        eEntryNotCreated,
        eContentNotAdded,
        /// More entries, or more bytes, than `KZemAssetReader` finds in a package.
        ePackageTooLarge,
        eErrorCount,
    };

    explicit KZemAssetWriter(KZemSdkManager& manager);
    KZemAssetWriter(const KZemAssetWriter&) = delete;
    KZemAssetWriter& operator=(const KZemAssetWriter&) = delete;
    ~KZemAssetWriter();

    KError& GetError();
    int GetLastErrorID() const;
    const char* GetLastErrorString() const;

    // The format of names that end in ".zem" or have no extension. At first version 7, binary.
    void UseASCIIFormat(bool use);
    bool UseASCIIFormat() const;
    void UseZem6Format(bool use);
    bool UseZem6Format() const;
    /// Whether files that aren't found make messages, as they do at first.
    void ReportMissingAssets(bool report);
    bool ReportMissingAssets() const;

    /// The library alone.
    bool WriteReferenceLibrary(KZemLibrary* library, const char* libraryFile);
    /// The files that it names go into the media folder beside it, and the library names the copies from then
    /// on. When the write fails, it stays as it was.
    bool WriteStandaloneLibrary(KZemLibrary* library, const char* libraryFile);
    /// The library stays as it is.
    bool WritePackagedReferenceLibrary(KZemLibrary* library, const char* package);
    /// Packs a library that has been written, with all that its media folder holds. The extension of the
    /// package is ".zpk" unless it has one. An older package is replaced only by a complete one. Links in the
    /// media folder aren't followed, since they may have come with the library: a message names each.
    bool PackageReferenceLibrary(const char* libraryFile, const char* package);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
