#pragma once

#include <utility>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemObject;

namespace native {

/// Makes the names of all members of a document unique, for versions of the native format in which records
/// refer to objects by name. The destructor restores the original names.
///
/// Objects with different prefixes, such as "Model::" and "Material::", can have the same name. Other
/// duplicates get a marker, such as "_ncl1_1", which readers remove with `RemoveNameMarkers`. The root node
/// of a scene is renamed to "Scene".
class ZEMSDK_API KUniqueNames {
public:
    enum EUnnamedNodes {
        eStayUnnamed,
        /// Unnamed nodes get a marker too, for files in which an empty name means "no node".
        eAreMarked,
    };

    explicit KUniqueNames(KZemDocument& document, EUnnamedNodes unnamedNodes = eStayUnnamed);
    /// Restores the original names.
    ~KUniqueNames();
    KUniqueNames(const KUniqueNames&) = delete;
    KUniqueNames& operator=(const KUniqueNames&) = delete;

private:
    /// The public constructor delegates to this one, so that the destructor restores the names even if the
    /// public constructor throws.
    KUniqueNames() = default;

    void Rename(KZemObject& object, const char* name);

    std::vector<std::pair<KZemObject*, KString>> mOriginalNames;
};

/// Removes the markers of `KUniqueNames` from the names of all objects in the document and its nested
/// documents.
ZEMSDK_API void RemoveNameMarkers(KZemDocument& document);

}  // namespace native
}  // namespace zemsdk_vq_infra
