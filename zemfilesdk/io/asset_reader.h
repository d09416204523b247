#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemSdkManager;

/// Reads asset libraries, either from their files or from packages. A package is a zip archive that contains
/// the file of a library and its media folder. `KZemAssetWriter` creates such packages.
///
/// ```
/// KZemAssetReader reader(*manager);
/// if (reader.ReadPackagedLibrary("wood.zpk", "libraries/wood.zem")) Show(*reader.GetLibrary());
/// ```
class ZEMSDK_API KZemAssetReader {
public:
    enum EError : int32_t {
        eNoError = -1,
        ePackageNotOpened = 0,
        eNotAPackage,
        eNotUnpacked,
        eFileNotCreated,
        ePackageNotRead,
        eFileNotWritten,
        eFolderNotCreated,
        eErrorCount,
    };

    explicit KZemAssetReader(KZemSdkManager& manager);
    KZemAssetReader(const KZemAssetReader&) = delete;
    KZemAssetReader& operator=(const KZemAssetReader&) = delete;
    /// Also destroys the library that was read.
    ~KZemAssetReader();

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

    /// Returns the library that was read last, or null if there is none. If reading it has failed, the
    /// library can be incomplete. The reader owns the library, and destroys it before it reads another one.
    KZemLibrary* GetLibrary() const;

    /// Whether the zip archive `package` looks like a package with an asset library. Checks only the names of
    /// the archive's first two entries, so other zip archives can pass too.
    bool IsPackagedLibrary(const char* package) const;
    /// Unpacks a package and reads the library in it. The library is written to `libraryFile`, and its media
    /// to the media folder next to this file.
    ///
    /// An existing library file and media folder are replaced. However, subfolders of the old media folder
    /// are merged into the new one. If unpacking or reading fails, all existing files remain unchanged. If
    /// another program prevents this, the old files are kept next to the library under longer names, or in a
    /// temporary folder whose path is in the message of `GetLastErrorString`.
    bool ReadPackagedLibrary(const char* package, const char* libraryFile);
    /// Reads a library from its own file, not from a package. If the import fails, returns false, but doesn't
    /// copy the error of the importer to `GetError`.
    bool ReadLibrary(const char* libraryFile);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
