#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property_handle.h"

namespace zemsdk_vq_infra {

/// Where a connection stands in the lists of its two ends, and its type. For the library's own use: whoever
/// cuts connections for the time of a write puts them back by this, in the reverse order of the cuts.
struct ZEMSDK_API KZemConnectionIndices {
    /// Of several connections between the two, the last: the one that a disconnection takes.
    static KZemConnectionIndices Find(const KZemPropertyHandle& src, const KZemPropertyHandle& dst);

    /// False when the two were not connected.
    bool IsValid() const { return mSourceIndex >= 0; }

    /// Makes the connection at this place; an index beyond a list appends. The owners are neither asked nor
    /// told, so that no object changes its document. Both properties must have had a connection before.
    bool Connect(const KZemPropertyHandle& src, const KZemPropertyHandle& dst) const;

    /// The index among all sources of the destination, and among all destinations of the source.
    int mSourceIndex = -1;
    int mDestinationIndex = -1;
    kZemConnectionType mType = eZemConnectionUnset;

private:
    static KZemConnectionPoint* GetPoint(const KZemPropertyHandle& property);
};

}  // namespace zemsdk_vq_infra
