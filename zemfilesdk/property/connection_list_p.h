#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemConnectionPoint;

/// One entry of a connection list; without a point it stands for no entry.
struct KZemConnection {
    /// The same connection, wherever it stands and whatever its type.
    bool IsSame(const KZemConnection& other) const { return point == other.point && id == other.id; }

    KZemConnectionPoint* point = nullptr;
    /// Tells the connections of one destination apart; both ends and the filtered lists hold the same number.
    uint32_t id = 0;
    int8_t type = 0;
};

/// An ordered list of connections that is quick at any length: a short one is searched, a long one is cut
/// into pieces and remembers in which of them each point stands.
class ZEMSDK_API KZemConnectionList {
public:
    KZemConnectionList();
    ~KZemConnectionList();

    int Count() const { return mCount; }
    /// `index` must be in range.
    const KZemConnection& At(int index) const;
    /// `index` is at most the count.
    void Insert(int index, const KZemConnection& connection);
    void Remove(int index);

    /// -1 when absent.
    int FindLast(const KZemConnectionPoint* point) const;
    int Find(const KZemConnection& connection) const;

private:
    struct Long;

    std::vector<KZemConnection> mShort;
    std::unique_ptr<Long> mLong;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
