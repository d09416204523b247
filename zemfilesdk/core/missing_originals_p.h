#pragma once

// Remembers the locations of missing originals. The original of a reference clone is missing if its file
// wasn't found when the clone was read, or if its document was closed later.

#include <string>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;

/// The file, the documents and the name by which the original of a reference clone can be found again.
struct KZemOriginalLocation {
    /// The path of the file that contains the original, or several paths separated by `|`. Empty if the file
    /// is unknown.
    KString mFileNames;
    /// The names of the nested documents that contain the original, starting with the root document.
    std::vector<KString> mDocumentPath;
    /// `mFiledDepth` and `mFiledType` describe the document that is stored in the file `mFileNames`. The
    /// original is in this document, or in a document nested in it. `mFiledDepth` is the level of the stored
    /// document in `mDocumentPath`: 1 for the root document, 2 for its child. `mFiledType` is the result of
    /// `KZemGetDocumentTypeWord`.
    size_t mFiledDepth = 0;
    KString mFiledType;
    /// The name of the original with the prefix of its class, such as "Model::Wheel".
    KString mObjectName;
    /// Distinguishes originals with the same name: the result of `KZemNamesakeIndices::Get` for the original.
    int mNamesake = 0;
    /// Whether the original was in memory until its document was closed. The clone then has copies of all
    /// values that it read from the original.
    bool mWasOpen = false;
};

/// Stores the location of the original until `clone` is destroyed.
ZEMSDK_API void KZemNoteMissingOriginal(KZemObject& clone, const KZemOriginalLocation& location);
/// Returns the location of the missing original of `clone`. Returns null if the original isn't missing, or if
/// its location wasn't stored.
ZEMSDK_API const KZemOriginalLocation* KZemFindMissingOriginal(const KZemObject& clone);

/// Call this before a document is destroyed or cleared. Stores the locations of its objects for their
/// reference clones in other documents. Does nothing if the document has no file.
ZEMSDK_API void KZemNoteClosedOriginals(const KZemDocument& document);

/// Returns the word for the type of a document in native files: "Library" for asset libraries, otherwise the
/// type name of the document's class.
ZEMSDK_API KString KZemGetDocumentTypeWord(const KZemDocument& document);

/// Returns the names of the documents from the root document to `document`.
ZEMSDK_API std::vector<KString> KZemGetDocumentPathNames(const KZemDocument& document);

/// Numbers the objects of a document that have the same name, in the order in which they are written to
/// native files.
class ZEMSDK_API KZemNamesakeIndices {
public:
    /// Returns the index of `object` among the objects with the same name in its document.
    int Get(const KZemObject& object);

private:
    std::unordered_map<const KZemObject*, int> mIndices;
};

}  // namespace zemsdk_vq_infra
