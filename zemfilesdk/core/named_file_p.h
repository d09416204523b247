#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;
class KZemSdkManager;

namespace platform {
class SpellingSearch;
}

// What the name of a file means. A host's relative names count from its current folder, those of a file from
// the file; what a stranger's file names is never looked for where the host happens to be.

/// The name that a host gives to an object, as the object keeps it: one that leads to a file from the current
/// folder becomes its whole path, for the host may change the folder afterwards. Others stay, and so do all
/// while a `KZemNamesFromFile` lives.
ZEMSDK_API KString KZemResolveHostPath(const char* name);

/// While one lives in a thread, the names that objects get there come from a file or from other objects.
class ZEMSDK_API KZemNamesFromFile {
public:
    KZemNamesFromFile();
    ~KZemNamesFromFile();
    KZemNamesFromFile(const KZemNamesFromFile&) = delete;
    KZemNamesFromFile& operator=(const KZemNamesFromFile&) = delete;

    /// Whether one lives in this thread.
    static bool IsActive();
};

/// The path of the file that an object of the document means by a name, as the manager's references find it.
/// An absolute name that leads nowhere comes back as it is, and a relative one as the empty text. The names
/// of objects without a document are the host's.
ZEMSDK_API KString KZemFindNamedFile(KZemSdkManager& manager, const KZemDocument* document, const char* name);

/// The only file that a whole path may mean whose name, or folder, is spelt otherwise. Empty when there is
/// none.
ZEMSDK_API KString KZemFindInOtherSpelling(platform::SpellingSearch& spellings, const KString& path);
/// That one in place of a path that leads nowhere; else the path itself.
KString KZemCorrectSpelling(platform::SpellingSearch& spellings, const KString& path);

/// The paths that a URL property lists. One by one, `KString::GetToken` would look through them each time.
ZEMSDK_API std::vector<KString> KZemSplitPaths(const KString& paths);

/// The paths as native files hold them: relative ones with '\', for other programs may know no other
/// separator.
ZEMSDK_API KString KZemGetPathsForFiles(const KString& paths);

// How names stay true: a relative one counts from the document of whoever holds it. It is made whole when it
// leaves that document: with an object that moves, with a copy, or with what a clone keeps when its original
// goes.

/// The URL properties of an object. Quick for the many that have none.
std::vector<KZemProperty> KZemGetPathProperties(const KZemObject& object);

/// The document that the paths of a URL property count from. What a clone reads from its original counts from
/// the original's.
const KZemDocument* KZemGetBaseDocument(const KZemProperty& property);

/// The paths with the whole one in place of each relative one that leads somewhere from the document. Empty
/// when there is none.
ZEMSDK_API KString KZemMakePathsAbsolute(const KString& paths, const KZemDocument* document);
ZEMSDK_API KString KZemMakePathsAbsolute(const KZemProperty& property);

/// The file that a relative path means among the media that came with the document; else empty.
KString KZemFindEmbeddedFile(const KString& path, const KZemDocument* document);

/// What an object itself names in its URL properties, to be put back after a move that counts for nothing.
class KZemNamedPaths {
public:
    explicit KZemNamedPaths(const KZemObject& object);
    void Restore() const;

private:
    std::vector<std::pair<KZemProperty, KString>> mPaths;
};

/// For an object that leaves its document. Defined above, where pictures are known (`shading/images`).
void KZemKeepFiles(KZemObject& object);

/// Before an object goes: the clones in other documents keep the files that they read from it.
void KZemKeepFilesOfClones(const KZemObject& original);

/// Where a document and its media lie. It keeps that when a host gives it another information, or none.
struct KZemDocumentPaths {
    KString mDocumentUrl;
    KString mSrcDocumentUrl;
    KString mDocumentEmbeddedUrl;
    /// It was read from there: nothing lies beside it.
    bool mIsInMemory = false;
    /// The file that a scene is about to be emptied for; an empty text is memory.
    std::optional<KString> mNextSource{};

    bool AreUnknown() const
    {
        return mDocumentUrl.IsEmpty() && mSrcDocumentUrl.IsEmpty() && mDocumentEmbeddedUrl.IsEmpty() &&
               !mIsInMemory;
    }
};

KZemDocumentPaths KZemGetDocumentPaths(const KZemDocument& document);
void KZemSetDocumentPaths(const KZemDocument& document, const KZemDocumentPaths& documentPaths);
/// For one that is about to be read. What it names counts from its file from then on.
void KZemSetSource(const KZemDocument& document, const KString& file);
/// For a scene that a native file empties first. What others keep of it still names files beside its own.
void KZemSetNextSource(const KZemDocument& scene, const KString& file);
/// For one that was read from the file or is written to it: the folder is known again when it has another
/// name.
void KZemRememberFolderOf(const KZemDocument& document, const KString& file);
bool KZemIsInFolderOf(const KZemDocument& document, const KString& file);
/// How many of the first members were there when this was asked before: all others have come since. 0 at
/// first, and where any has gone or names another file.
int KZemExchangeSeenMembers(const KZemDocument& document);
/// After a member got a relative path: it isn't as it was seen.
void KZemNoteNewPath(const KZemObject& member);
/// For one without a file, from which others borrow: what the borrower takes for it, as it names it.
void KZemSetNameForOthers(const KZemDocument& document, const KZemDocument& borrower, const KString& name);
/// That of another borrower where this one has none, and empty when nobody has named it.
KString KZemGetNameForOthers(const KZemDocument& document, const KZemDocument& borrower);
/// The copies that saves have made of the media in temporary folders, the best one last, by the names that
/// the document goes on giving these.
std::unordered_map<std::string, std::vector<KString>>& KZemGetPersistentCopies(const KZemDocument& document);
/// The best copy of one of them that is left; empty when there was none.
KString KZemGetPersistentCopy(const KZemDocument& document, const KString& name);
/// The same for a file that has gone; else empty.
KString KZemFindPersistentCopy(const KZemDocument& document, const KString& name);
/// For a document that is emptied or goes.
void KZemForgetDocumentPaths(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
