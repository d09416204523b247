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
        /// From a conversion to version 5: the name that the shape had, which its property still has, and the
        /// name that its channels got. Empty for a shape that wasn't converted.
        KString mSavedName = {};
        KString mConvertedChannelName = {};

        const KString& GetPropertyName() const { return mSavedName.IsEmpty() ? mName : mSavedName; }
    };

    /// Null out of range.
    KShape* FindShape(int index) const
    {
        return index >= 0 && index < int(mShapes.size()) ? mShapes[index].get() : nullptr;
    }

    /// Each has a place of its own, since hosts keep the texts of the names.
    std::vector<std::unique_ptr<KShape>> mShapes;
    std::unique_ptr<KZemXMatrix> mPivot;
};

}  // namespace zemsdk_vq_infra
