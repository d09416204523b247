#pragma once

// Reference clones whose original wasn't there when their file was read.

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

namespace native {

/// Where a file says that the original of a clone lies.
struct KOriginalPlace {
    /// The files, joined with "|"; empty when it doesn't tell.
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
};

/// Remembered for as long as the object lives.
void NoteMissingOriginal(KZemObject& clone, const KOriginalPlace& place);
/// Null for any other object.
const KOriginalPlace* FindMissingOriginal(const KZemObject& clone);

/// Objects that stand for missing originals during a write. They are as new, so that a clone is held against
/// the defaults of its class, and only what its file said of it is written again.
class KMissingOriginals {
public:
    /// The same object for clones of one original and class; null when none can be made.
    const KZemObject* Add(const KZemObject& clone, const KOriginalPlace& place);
    KZemObject* Find(const KZemObject& clone) const
    {
        const auto found = mByClone.find(&clone);
        return found != mByClone.end() ? found->second : nullptr;
    }
    void Clear();

private:
    std::unordered_map<const KZemObject*, KZemObject*> mByClone;
    std::unordered_map<std::string, KZemObject*> mByPlace;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
