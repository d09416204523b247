#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemConnectionPoint;

/// An entry in a list of a connection point: a connection to `point`. In an empty entry, `point` is null.
struct KZemConnection {
    /// Whether both entries are for the same connection. Ignores the type.
    bool IsSame(const KZemConnection& other) const { return point == other.point && id == other.id; }

    KZemConnectionPoint* point = nullptr;
    /// Identifies the connection among all connections to the same destination. It is the same in every list
    /// that contains the connection.
    uint32_t id = 0;
    int8_t type = 0;
};

/// An ordered list of connections. To be fast, a long list is divided into pieces, and remembers which pieces
/// contain each point.
class ZEMSDK_API KZemConnectionList {
public:
    KZemConnectionList();
    ~KZemConnectionList();

    int Count() const { return mCount; }
    /// `index` must be in range.
    const KZemConnection& At(int index) const;
    /// Inserts a connection at `index`. If `index` is `Count()`, appends it.
    void Insert(int index, const KZemConnection& connection);
    void Remove(int index);

    /// `FindLast` and `Find` return an index, or -1 if the list doesn't contain the point or the connection.
    int FindLast(const KZemConnectionPoint* point) const;
    int Find(const KZemConnection& connection) const;

private:
    struct Long;

    std::vector<KZemConnection> mShort;
    std::unique_ptr<Long> mLong;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
