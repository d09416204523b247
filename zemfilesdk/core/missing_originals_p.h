#pragma once

// Reference clones whose original isn't there: its file was missing when theirs was read, or was closed
// since.

#include <string>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;

/// Where the original of a clone lies.
struct KZemOriginalLocation {
    /// The files, joined with "|"; empty when they aren't known.
    KString mFileNames;
    /// The names of the documents, the root first.
    std::vector<KString> mDocumentPath;
    /// How many of them lead to the document that has the file, and its type word.
    size_t mFiledDepth = 0;
    KString mFiledType;
    /// With the prefix of its class.
    KString mObjectName;
    /// Its place among the namesakes in its document.
    int mNamesake = 0;
    /// The original was open, so the clone has got copies of all that it read there.
    bool mWasOpen = false;
};

/// Remembered for as long as the object lives.
ZEMSDK_API void KZemNoteMissingOriginal(KZemObject& clone, const KZemOriginalLocation& location);
/// Null for any other object.
ZEMSDK_API const KZemOriginalLocation* KZemFindMissingOriginal(const KZemObject& clone);

/// For a document that closes: notes the place of each original in it for its clones elsewhere. One without a
/// file leaves no notes.
ZEMSDK_API void KZemNoteClosedOriginals(const KZemDocument& document);

/// "Library", or the type word of the document's class.
ZEMSDK_API KString KZemGetDocumentTypeWord(const KZemDocument& document);

/// The names of the documents that lead to one, itself included, the root first.
ZEMSDK_API std::vector<KString> KZemGetDocumentPathNames(const KZemDocument& document);

/// The places of objects among their namesakes in the same document, in the order in which a file lists them.
class ZEMSDK_API KZemNamesakeIndices {
public:
    /// 0 for the first.
    int Get(const KZemObject& object);

private:
    std::unordered_map<const KZemObject*, int> mIndices;
};

}  // namespace zemsdk_vq_infra
