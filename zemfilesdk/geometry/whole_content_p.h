#pragma once

// The content of a geometry together with that of its shapes, which conversions and edits need as a whole.

#include <algorithm>
#include <list>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/content_hold_p.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

/// For an edit: loads what is away, to stay. Where this answers false, nothing may change.
inline bool KZemEnsureWholeContent(const KZemGeometry& geometry)
{
    bool isThere = geometry.ContentEnsure();
    for (int i = 0; i < geometry.GetShapeCount(); ++i) isThere &= geometry.GetShape(i)->ContentEnsure();
    return isThere;
}

/// For a reader: what was away before goes back afterwards.
class KZemWholeContentHold {
public:
    explicit KZemWholeContentHold(const KZemGeometry& geometry)
    {
        mHolds.emplace_back(geometry);
        for (int i = 0; i < geometry.GetShapeCount(); ++i) mHolds.emplace_back(*geometry.GetShape(i));
    }

    /// False when something can't be loaded.
    bool IsThere() const
    {
        return std::all_of(mHolds.begin(), mHolds.end(),
                           [](const KZemContentHold& hold) { return hold.IsThere(); });
    }

private:
    std::list<KZemContentHold> mHolds;
};

}  // namespace zemsdk_vq_infra
