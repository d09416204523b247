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

// File names in objects. A relative name from a file is relative to that file, and a relative name that the
// host sets is relative to the current folder. The library never searches the current folder for names that
// come from a file, because it could find unrelated files there.

/// Returns the name that an object has to store if a host sets the file name `name`. If `name` is relative to
/// the current folder and the file exists, returns its absolute path, because the host can change the current
/// folder later.
///
/// Returns other names unchanged. While a `KZemNamesFromFile` exists, returns all names unchanged.
ZEMSDK_API KString KZemResolveHostPath(const char* name);

/// Create a `KZemNamesFromFile` before you set file names that come from a file or from other objects. While
/// it exists, `KZemResolveHostPath` doesn't change names in this thread. Without it, a relative name could
/// become the path of an unrelated file in the current folder.
class ZEMSDK_API KZemNamesFromFile {
public:
    KZemNamesFromFile();
    ~KZemNamesFromFile();
    KZemNamesFromFile(const KZemNamesFromFile&) = delete;
    KZemNamesFromFile& operator=(const KZemNamesFromFile&) = delete;

    /// Whether a `KZemNamesFromFile` exists in this thread.
    static bool IsActive();
};

/// Finds a file by `name`, the file name that an object in `document` stores, and returns its path. The
/// `KZemXRefManager` of `manager` does the search.
///
/// If no file is found, returns an absolute name unchanged. For a relative name, returns an empty string. But
/// if `document` is null, a relative name is relative to the current folder, and the result is the absolute
/// path.
ZEMSDK_API KString KZemFindNamedFile(KZemSdkManager& manager, const KZemDocument* document, const char* name);

/// Finds the file that the absolute path `path` refers to, even if the file or its folders are spelled
/// differently on disk, for example in upper case. Returns the path on disk, or an empty string if no file
/// matches or several do.
ZEMSDK_API KString KZemFindInOtherSpelling(platform::SpellingSearch& spellings, const KString& path);
/// Returns `path` if the file exists. Otherwise, returns the path that `KZemFindInOtherSpelling` finds, or
/// `path` if it finds none.
KString KZemCorrectSpelling(platform::SpellingSearch& spellings, const KString& path);

/// Whether a relative path leads out of the folder to which it is relative, as `../wood.png` does.
bool KZemLeadsOut(const char* path);

/// Splits the value of a URL property into its paths. This is faster than calling `KString::GetToken` for
/// each path.
ZEMSDK_API std::vector<KString> KZemSplitPaths(const KString& paths);

/// Returns the value of a URL property in the form for native files. Relative paths have `\` as the
/// separator, because other programs may not support `/`.
ZEMSDK_API KString KZemGetPathsForFiles(const KString& paths);

// Relative names in objects. They are relative to the document of the object that stores them. So they have
// to become absolute if the object moves to another document, if they are copied to an object in another
// document, or if a clone keeps them when its original is destroyed.

/// Returns the URL properties of an object. This is fast for objects without such properties, which are the
/// majority.
std::vector<KZemProperty> KZemGetPathProperties(const KZemObject& object);

/// Returns the document to which the relative paths in a URL property are relative. If a clone reads the
/// property from its original, this is the document of the original.
const KZemDocument* KZemGetBaseDocument(const KZemProperty& property);

/// Makes the relative paths in the value of a URL property absolute, if they lead to an existing file or
/// folder from the location of `document`. Replaces paths of deleted temporary files by those of their copies
/// (see `KZemFindPersistentCopy`). Returns the new value, or an empty string if no path has changed. If you
/// pass a property, `document` is the result of `KZemGetBaseDocument`.
ZEMSDK_API KString KZemMakePathsAbsolute(const KString& paths, const KZemDocument* document);
ZEMSDK_API KString KZemMakePathsAbsolute(const KZemProperty& property);

/// Returns the document and all documents that contain it, starting with the innermost one. Returns an empty
/// list for null.
std::vector<const KZemDocument*> KZemGetDocumentsAround(const KZemDocument* document);

/// Returns the objects whose relative file names are relative to `document`: its members, and the members of
/// nested documents that have no file of their own.
std::vector<KZemObject*> KZemGetMembersRelativeTo(const KZemDocument& document);

/// Returns the absolute path of an extracted media file. `path` is relative to the media folder of
/// `document`, or to that of a document which contains `document`. Returns an empty string if there is no
/// such file.
KString KZemFindEmbeddedFile(const KString& path, const KZemDocument* document);

/// Remembers the values of an object's URL properties, so that `Restore` can set them again. For example,
/// relative paths become absolute when the object moves to another document. Values that a clone reads from
/// its original aren't remembered.
class KZemNamedPaths {
public:
    explicit KZemNamedPaths(const KZemObject& object);
    void Restore() const;

private:
    std::vector<std::pair<KZemProperty, KString>> mPaths;
};

/// Makes the relative file names of an object absolute. Call this before the object leaves its document. The
/// function is defined in `shading/images/kept_files.cpp`, because it needs the classes for images.
void KZemKeepFiles(KZemObject& object);

/// Call this before a nested document leaves the document that contains it. If the nested document has no
/// file of its own, calls `KZemKeepFiles` for the objects in it.
void KZemKeepFilesWithin(const KZemDocument& document);

/// Call this before an object is destroyed. If clones in other documents read relative file names from the
/// object, they get the absolute paths instead.
void KZemKeepFilesOfClones(const KZemObject& original);

/// The paths of a document and its media. The document keeps them if a host sets another `KZemDocumentInfo`,
/// or removes it.
struct KZemDocumentPaths {
    KString mDocumentUrl;
    KString mSrcDocumentUrl;
    KString mDocumentEmbeddedUrl;
    /// Whether the document was read from memory. Relative names then don't lead to any files.
    bool mIsInMemory = false;
    /// The file from which a scene is about to be read, while it still has its previous content. The string
    /// is empty if the scene is read from memory.
    std::optional<KString> mNextSource{};

    bool AreUnknown() const
    {
        return mDocumentUrl.IsEmpty() && mSrcDocumentUrl.IsEmpty() && mDocumentEmbeddedUrl.IsEmpty() &&
               !mIsInMemory;
    }
};

KZemDocumentPaths KZemGetDocumentPaths(const KZemDocument& document);
void KZemSetDocumentPaths(const KZemDocument& document, const KZemDocumentPaths& documentPaths);
/// Call this before a document is read from `file`. Afterwards, relative names in the document are relative
/// to this file. If the document is read from memory, pass an empty string.
void KZemSetSource(const KZemDocument& document, const KString& file);
/// Call this instead of `KZemSetSource` if the reader clears the scene first. The scene then keeps the path
/// of its previous file until it is cleared. This is necessary because some of its objects can move to other
/// documents, and their relative names are relative to the previous file.
void KZemSetNextSource(const KZemDocument& scene, const KString& file);
/// Remembers the folder of `file`, from which the document was read or to which it is saved.
/// `KZemIsInFolderOf` recognizes this folder even if it is renamed.
void KZemRememberFolderOf(const KZemDocument& document, const KString& file);
bool KZemIsInFolderOf(const KZemDocument& document, const KString& file);
/// Marks all members of a document as seen, and returns the index of the first member that was added since
/// the previous call. Returns 0 for the first call. Also returns 0 if an earlier member was removed, or got a
/// relative file name (see `KZemNoteNewPath`).
int KZemMarkMembersSeen(const KZemDocument& document);
/// Call this after a member got a relative file name. The next call of `KZemMarkMembersSeen` then returns
/// 0, so that the member is checked again.
void KZemNoteNewPath(const KZemObject& member);
/// Stores the file name by which `borrower` refers to `document`. This is necessary if `document` was read
/// from memory, and `borrower` contains reference clones of its objects.
void KZemSetNameForOthers(const KZemDocument& document, const KZemDocument& borrower, const KString& name);
/// Returns the file name by which `borrower` refers to `document`. If none is stored, returns the name that
/// another document uses, or an empty string.
KString KZemGetNameForOthers(const KZemDocument& document, const KZemDocument& borrower);
/// Returns the copies of temporary media that were made when the document was saved. The key is the path of
/// the temporary file, to which the document still refers. If there are several copies of a file, the last
/// one has the newest content.
std::unordered_map<std::string, std::vector<KString>>& KZemGetPersistentCopies(const KZemDocument& document);
/// Returns the newest existing copy of the temporary file `name`. If all copies were deleted, returns the
/// path of the newest one. Returns an empty string if there never was a copy.
///
/// A relative `name` is that of an extracted media file. It is relative to the media folder of `document`, or
/// to that of a document which contains `document`.
KString KZemGetPersistentCopy(const KZemDocument& document, const KString& name);
/// If the temporary file `name` no longer exists, returns the newest existing copy. Otherwise, or if there is
/// no copy, returns an empty string.
KString KZemFindPersistentCopy(const KZemDocument& document, const KString& name);
/// Call this when a document is cleared or destroyed. It removes everything that the functions above have
/// stored for the document.
void KZemForgetDocumentPaths(const KZemDocument& document);

}  // namespace zemsdk_vq_infra
