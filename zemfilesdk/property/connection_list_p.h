#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemConnectionPoint;

/// An entry in a connection point's list of sources or list of destinations. `point` is the connection point
/// at the other end of the connection, or null if the entry is empty.
struct KZemConnection {
    /// Whether both entries represent the same connection. Ignores `type`, so you can search for a connection
    /// without knowing its type.
    bool IsSame(const KZemConnection& other) const { return point == other.point && id == other.id; }

    KZemConnectionPoint* point = nullptr;
    /// Identifies the connection among all connections to the same destination. The id is the same in every
    /// list that contains the connection.
    uint32_t id = 0;
    int8_t type = 0;
};

/// An ordered list of connections. To keep searches and changes fast, a long list is divided into pieces, and
/// stores for each connection point which pieces contain connections to it.
class ZEMSDK_API KZemConnectionList {
public:
    KZemConnectionList();
    ~KZemConnectionList();

    int Count() const { return mCount; }
    /// `index` must be in range.
    const KZemConnection& At(int index) const;
    /// Inserts a connection at `index`, or appends it if `index` is `Count()`.
    void Insert(int index, const KZemConnection& connection);
    void Remove(int index);

    /// `FindLast` returns the index of the last connection to `point`, and `Find` the index of `connection`.
    /// Both return -1 if the list contains no such connection.
    int FindLast(const KZemConnectionPoint* point) const;
    int Find(const KZemConnection& connection) const;

private:
    struct Long;

    std::vector<KZemConnection> mShort;
    std::unique_ptr<Long> mLong;
    int mCount = 0;
};

}  // namespace zemsdk_vq_infra
