#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// The type of a connection, and its indices in the lists of its two ends. Used to restore connections that
/// were removed temporarily, for example while a file is written. Restore them in reverse order, since each
/// index was valid only when its connection was removed.
struct ZEMSDK_API KZemConnectionIndices {
    /// Returns the indices of the connection between two properties. If there are several, returns those of
    /// the last one, which `DisconnectSrc` removes first.
    static KZemConnectionIndices Find(const KZemPropertyHandle& src, const KZemPropertyHandle& dst);

    /// Whether `Find` has found a connection.
    bool IsValid() const { return mSourceIndex >= 0; }

    /// Connects two properties, and inserts the connection at these indices. Appends it if an index is out of
    /// range. Doesn't notify the objects, so they stay in their documents. Returns false if one of the
    /// properties has never had a connection.
    bool Connect(const KZemPropertyHandle& src, const KZemPropertyHandle& dst) const;

    /// `mSourceIndex` is the index in the sources of the destination, and `mDestinationIndex` the index in
    /// the destinations of the source.
    int mSourceIndex = -1;
    int mDestinationIndex = -1;
    kZemConnectionType mType = eZemConnectionUnset;

private:
    static KZemConnectionPoint* GetPoint(const KZemPropertyHandle& property);
};

}  // namespace zemsdk_vq_infra
