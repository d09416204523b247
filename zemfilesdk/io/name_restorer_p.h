#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;

/// Stores the names and name spaces of the objects in a document, and restores them in its destructor. In the
/// meantime, a writer can replace names that its format doesn't allow. Objects that have been removed from
/// the document keep their current names.
class ZEMSDK_API KZemNameRestorer {
public:
    explicit KZemNameRestorer(KZemDocument& document);
    KZemNameRestorer(const KZemNameRestorer&) = delete;
    KZemNameRestorer& operator=(const KZemNameRestorer&) = delete;
    ~KZemNameRestorer();

private:
    struct KEntry {
        uint64_t mId;
        /// Where the name starts in `mTexts`. The name space follows the name.
        size_t mStart;
    };

    void Restore() const;

    KZemDocument& mDocument;
    std::vector<KEntry> mEntries;
    /// All names and name spaces, each followed by a null character. A single string saves memory, since a
    /// scene can have very many objects.
    std::string mTexts;
};

}  // namespace zemsdk_vq_infra
