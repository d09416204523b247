#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KFile;
class KZem;

/// The file that the native readers and writers mean by a name. They clean it as a text, so ".." behind a
/// link doesn't lead where the system would take it.
KString KZemResolveNativeName(const char* fileName);

/// Whether the open main section of a file from version 6 on has its nodes at the top, as files before that
/// do.
bool KZemHasOlderLayout(const KZem& file);

struct KZemNativeProbe {
    /// Of the reader that takes the file: 5, which reads all before 6, 6 or 7; 0 when none does.
    int mReaderVersion = 0;
    /// Also of a file that is too new; 0 for one that is missing or damaged.
    int mMajorVersion = 0;
    /// Why the file engine can't open it, and under which name.
    KString mReason = "";
    /// Whether the file is missing, or can't be opened for another reason than its content.
    bool mIsUnopened = false;
};

/// Looks at the header and the outermost records of the named file or, without a name, of the stream, which
/// stays open and is rewound.
ZEMSDK_API KZemNativeProbe KZemProbeNativeFile(const char* fileName, KFile* stream);

}  // namespace zemsdk_vq_infra
