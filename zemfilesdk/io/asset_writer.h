#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemSdkManager;

/// Writes asset libraries in one of three forms:
///
/// - `WriteReferenceLibrary` writes a single file.
/// - `WriteStandaloneLibrary` also copies the library's media to the media folder next to this file.
/// - `WritePackagedReferenceLibrary` packs the library and its media into a zip archive. `KZemAssetReader`
///   reads such packages.
///
/// ```
/// KZemAssetWriter writer(*manager);
/// if (!writer.WritePackagedReferenceLibrary(library, "wood.zpk")) puts(writer.GetLastErrorString());
/// ```
///
/// In all three forms, the library's file also contains the media if its format can embed them.
///
/// If a media file isn't found or can't be copied, the library is written nevertheless, and listeners of
/// `KZemSdkManager::GetMessageEmitter` get a warning. The media of nested libraries aren't copied.
class ZEMSDK_API KZemAssetWriter {
public:
    /// Errors that occur while a package is created. Errors that occur while the library itself is written
    /// have the values of `KZemIO::EError` instead.
    enum EError : int32_t {
        eNoError = -1,
        ePackageNotCreated = 0,
        eFilesNotListed,
        eEntryNotCreated,
        eContentNotAdded,
        /// The package would have more entries or bytes than `KZemAssetReader` can read.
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

    // Options. `UseASCIIFormat` and `UseZem6Format` choose the format of files whose names end in ".zem" or
    // have no extension. By default, these are binary files of version 7.
    void UseASCIIFormat(bool use);
    bool UseASCIIFormat() const;
    void UseZem6Format(bool use);
    bool UseZem6Format() const;
    /// Whether a warning is sent for each media file that isn't found. This is on by default.
    void ReportMissingAssets(bool report);
    bool ReportMissingAssets() const;

    /// Writes the library to a single file, without a media folder.
    bool WriteReferenceLibrary(KZemLibrary* library, const char* libraryFile);
    /// Writes the library, and copies its media to the media folder next to `libraryFile`. Afterwards,
    /// `library` refers to the copies. If writing fails, `library` still refers to the original files.
    ///
    /// If `library` isn't a system library, media with absolute paths aren't copied.
    bool WriteStandaloneLibrary(KZemLibrary* library, const char* libraryFile);
    /// Writes the library and its media to a package. Afterwards, `library` still refers to the original
    /// files.
    bool WritePackagedReferenceLibrary(KZemLibrary* library, const char* package);
    /// Creates a package from the file of a library and its media folder. If the name `package` has no
    /// extension, appends ".zpk". An existing package is replaced only if the new one is complete.
    ///
    /// Symbolic links in the media folder are left out, and a warning is sent for each of them. If the
    /// library comes from somebody else, such links could lead to private files of the user, which would then
    /// be in the package.
    bool PackageReferenceLibrary(const char* libraryFile, const char* package);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
