#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;

/// While one stands, the members of a document may bear the names that a format allows. Those that are still
/// members when it goes get their own back, with their name spaces.
class ZEMSDK_API KZemNameRestorer {
public:
    explicit KZemNameRestorer(KZemDocument& document);
    KZemNameRestorer(const KZemNameRestorer&) = delete;
    KZemNameRestorer& operator=(const KZemNameRestorer&) = delete;
    ~KZemNameRestorer();

private:
    struct KEntry {
        uint64_t mId;
        /// Where the name starts in the texts. Its name space comes behind it.
        size_t mStart;
    };

    void Restore() const;

    KZemDocument& mDocument;
    std::vector<KEntry> mEntries;
    /// All in one, since a scene may have very many members.
    std::string mTexts;
};

}  // namespace zemsdk_vq_infra
