#pragma once

// The content of a geometry together with that of its shapes, which conversions and edits need as a whole.

#include <algorithm>
#include <list>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/loaded_content_p.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

/// For an edit: loads what is away, to stay. Where this answers false, nothing may change.
inline bool KZemEnsureGeometryLoaded(const KZemGeometry& geometry)
{
    bool isThere = geometry.ContentEnsure();
    for (int i = 0; i < geometry.GetShapeCount(); ++i) isThere &= geometry.GetShape(i)->ContentEnsure();
    return isThere;
}

/// For a reader: what was away before goes back afterwards.
class KZemLoadedGeometry {
public:
    explicit KZemLoadedGeometry(const KZemGeometry& geometry)
    {
        mContents.emplace_back(geometry);
        for (int i = 0; i < geometry.GetShapeCount(); ++i) mContents.emplace_back(*geometry.GetShape(i));
    }

    /// False when something can't be loaded.
    bool IsLoaded() const
    {
        return std::all_of(mContents.begin(), mContents.end(),
                           [](const KZemLoadedContent& content) { return content.IsLoaded(); });
    }

private:
    std::list<KZemLoadedContent> mContents;
};

}  // namespace zemsdk_vq_infra
