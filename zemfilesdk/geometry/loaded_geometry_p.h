#pragma once

// Loads the content of a geometry together with that of its shapes, since conversions and edits need both.

#include <algorithm>
#include <list>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/core/loaded_content_p.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

/// Loads the content of a geometry and its shapes, which then stays in memory. Call this before you change a
/// geometry. Returns false if loading fails: then don't change anything.
inline bool KZemEnsureGeometryLoaded(const KZemGeometry& geometry)
{
    bool isThere = geometry.ContentEnsure();
    for (int i = 0; i < geometry.GetShapeCount(); ++i) isThere &= geometry.GetShape(i)->ContentEnsure();
    return isThere;
}

/// Keeps the content of a geometry and its shapes in memory while this object exists. The destructor unloads
/// what the constructor has loaded.
class KZemLoadedGeometry {
public:
    explicit KZemLoadedGeometry(const KZemGeometry& geometry)
    {
        mContents.emplace_back(geometry);
        for (int i = 0; i < geometry.GetShapeCount(); ++i) mContents.emplace_back(*geometry.GetShape(i));
    }

    /// Returns false if some of the content couldn't be loaded.
    bool IsLoaded() const
    {
        return std::all_of(mContents.begin(), mContents.end(),
                           [](const KZemLoadedContent& content) { return content.IsLoaded(); });
    }

private:
    std::list<KZemLoadedContent> mContents;
};

}  // namespace zemsdk_vq_infra
