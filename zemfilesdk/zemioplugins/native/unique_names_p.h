#pragma once

#include <utility>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;

namespace native {

/// For files that know objects by nothing but their full names: while it lives, every member of the document
/// has one of its own. A name that is taken gets the marker of a duplicate, which `RemoveNameMarkers` takes
/// off again. The root node of a scene is called "Scene".
class ZEMSDK_API KUniqueNames {
public:
    enum EUnnamedNodes {
        eStayUnnamed,
        /// They get a marker too, for files in which an empty name stands for no node.
        eAreMarked,
    };

    explicit KUniqueNames(KZemDocument& document, EUnnamedNodes unnamedNodes = eStayUnnamed);
    /// Gives the names back.
    ~KUniqueNames();
    KUniqueNames(const KUniqueNames&) = delete;
    KUniqueNames& operator=(const KUniqueNames&) = delete;

private:
    /// With the other constructor on top, names come back from one that fails too.
    KUniqueNames() = default;

    void Rename(KZemObject& object, const char* name);

    std::vector<std::pair<KZemObject*, KString>> mOriginalNames;
};

/// For all members of the document and of those within it.
ZEMSDK_API void RemoveNameMarkers(KZemDocument& document);

}  // namespace native
}  // namespace zemsdk_vq_infra
