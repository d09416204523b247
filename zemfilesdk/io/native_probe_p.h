#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFile;
class KZem;

/// Returns the absolute path that native readers and writers use for a file name. "a/.." is removed from the
/// path even if `a` is a symbolic link. So this can be a different file than the one that the system would
/// open.
KString KZemResolveNativeName(const char* fileName);

/// Whether a file of version 6 or later has the layout of older files, with its nodes as top-level records.
/// The main section has to be open.
bool KZemHasOlderLayout(const KZem& file);

/// What `KZemProbeNativeFile` has found out about a file.
struct KZemNativeProbe {
    /// The version of the native reader to use: 5, 6 or 7. Reader 5 also reads all earlier versions. 0 if no
    /// reader supports the file.
    int mReaderVersion = 0;
    /// The major version of the file, even if it is too new for all readers. 0 if the file is missing or
    /// damaged.
    int mMajorVersion = 0;
    /// The error message of the file engine if it can't open the file.
    KString mReason = "";
    /// Whether the file couldn't be opened at all, for example because it is missing. False if only its
    /// content is invalid.
    bool mIsUnopened = false;
};

/// Finds out which native reader can read a file, by examining its header and its top-level records.
///
/// If `fileName` is null or empty, examines `stream` instead. The stream stays open, and is rewound to its
/// start. If `stream` is null too, there is no file to examine, and `mReaderVersion` is 6 by default.
ZEMSDK_API KZemNativeProbe KZemProbeNativeFile(const char* fileName, KFile* stream);

}  // namespace zemsdk_vq_infra
