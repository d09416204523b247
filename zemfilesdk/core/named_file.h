#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemSdkManager;

// What the name of a file means. A host's relative names count from its current folder, those of a file from
// the file; what a stranger's file names is never looked for where the host happens to be.

/// The name that a host gives to an object, as the object keeps it: one that leads to a file from the current
/// folder becomes its whole path, for the host may change the folder afterwards. Others stay, and so do all
/// while a `KZemNamesOfFiles` lives.
ZEMSDK_API KString KZemTakeGivenName(const char* name);

/// While one lives in a thread, the names that objects get there come from a file or from other objects.
class ZEMSDK_API KZemNamesOfFiles {
public:
    KZemNamesOfFiles();
    ~KZemNamesOfFiles();
    KZemNamesOfFiles(const KZemNamesOfFiles&) = delete;
    KZemNamesOfFiles& operator=(const KZemNamesOfFiles&) = delete;
};

/// The path of the file that an object of the document means by a name, as the manager's references find it.
/// An absolute name that leads nowhere comes back as it is, and a relative one as the empty text. The names
/// of objects without a document are the host's.
ZEMSDK_API KString KZemFindNamedFile(KZemSdkManager& manager, const KZemDocument* document, const char* name);

}  // namespace zemsdk_vq_infra
