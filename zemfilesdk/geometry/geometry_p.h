#pragma once

#include <memory>
#include <vector>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

class KZemShape;

struct KZemGeometryPrivate {
    struct KShape {
        KZemShape* mShape;
        KString mName;
        /// The name that the shape had before `ConvertShapeNamesToV5Format`. The property for its weight
        /// keeps this name. Empty if the shape's name hasn't been converted.
        KString mSavedName = {};
        /// The name that `ConvertShapeNamesToV5Format` has given to the shape's channels.
        KString mConvertedChannelName = {};

        const KString& GetPropertyName() const { return mSavedName.IsEmpty() ? mName : mSavedName; }
    };

    /// Returns the shape with this index, or null if the index is out of range.
    KShape* FindShape(int index) const
    {
        return index >= 0 && index < int(mShapes.size()) ? mShapes[index].get() : nullptr;
    }

    /// Each shape is allocated separately, so that the string from `GetShapeName` stays valid when a host
    /// adds or removes other shapes.
    std::vector<std::unique_ptr<KShape>> mShapes;
    std::unique_ptr<KZemXMatrix> mPivot;
};

}  // namespace zemsdk_vq_infra
