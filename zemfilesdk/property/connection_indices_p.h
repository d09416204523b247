#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// Describes a connection between two properties: its type, its index among the destinations of the source,
/// and its index among the sources of the destination. Used to restore connections that were removed
/// temporarily, for example while a file is written.
///
/// To restore several connections, start with the one that was removed last. Otherwise the indices don't
/// match the lists.
struct ZEMSDK_API KZemConnectionIndices {
    /// Returns the type and the indices of the connection between two properties. If there are several
    /// connections, describes the last one, which `DisconnectSrc` removes first.
    static KZemConnectionIndices Find(const KZemPropertyHandle& src, const KZemPropertyHandle& dst);

    /// Whether `Find` has found a connection.
    bool IsValid() const { return mSourceIndex >= 0; }

    /// Connects two properties. The new connection gets the type `mType`, and is inserted into the lists of
    /// both properties at the stored indices. If an index is out of range for its list, the connection is
    /// appended to this list.
    ///
    /// Doesn't call `KZemObject::ConnecNotify`, so the objects stay in their documents. Returns false if one
    /// of the properties has never had a connection.
    bool Connect(const KZemPropertyHandle& src, const KZemPropertyHandle& dst) const;

    /// `mSourceIndex` is the index of the source in the destination's list of sources. `mDestinationIndex` is
    /// the index of the destination in the source's list of destinations.
    int mSourceIndex = -1;
    int mDestinationIndex = -1;
    kZemConnectionType mType = eZemConnectionUnset;

private:
    static KZemConnectionPoint* GetPoint(const KZemPropertyHandle& property);
};

}  // namespace zemsdk_vq_infra
