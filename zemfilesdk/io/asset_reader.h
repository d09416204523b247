#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/error.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemLibrary;
class KZemSdkManager;

/// Reads asset libraries, also from packages: zip archives that hold the file of a library and then what lies
/// in its media folder, as `KZemAssetWriter` makes them.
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
    /// Destroys the library too.
    ~KZemAssetReader();

    KError& GetError();
    EError GetLastErrorID() const;
    const char* GetLastErrorString() const;

    /// The one that was read last, also when it is incomplete. It stays the reader's.
    KZemLibrary* GetLibrary() const;

    /// Judges by the names of the first two entries.
    bool IsPackagedLibrary(const char* package) const;
    /// Unpacks the package into that library file and the media folder beside it, and reads the library. Both
    /// replace what was there, but for the folders inside the old media folder. Whatever fails, everything is
    /// as before.
    bool ReadPackagedLibrary(const char* package, const char* libraryFile);
    /// A library that isn't packed. What the importer says of a failure stays untold.
    bool ReadLibrary(const char* libraryFile);

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;
};

}  // namespace zemsdk_vq_infra
