#pragma once

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemNode;

/// Shapes and skins at their default values, baked into points: for the formats that can hold neither.
///
/// `vertices` has an entry for each control point of the mesh. Null arguments change nothing, and a null node
/// stands at the origin.
namespace deformation {

/// From the default translation, rotation and scaling alone: without pivots, pre- and post-rotations.
ZEMSDK_API KZemXMatrix GetLocalPosition(const KZemNode* node);
ZEMSDK_API KZemXMatrix GetGlobalPosition(const KZemNode* node);

// These take all sixteen elements, as the matrix's own operators don't.

ZEMSDK_API void MatrixAdd(KZemXMatrix& destination, const KZemXMatrix& source);
ZEMSDK_API void MatrixAddToDiagonal(KZemXMatrix& matrix, double value);
ZEMSDK_API void MatrixScale(KZemXMatrix& matrix, double value);

/// Adds up the offsets of the shapes, each by its default weight in percent. A copy of a geometry has no
/// weights: `original` then gives those of its shapes with the same names.
ZEMSDK_API void ComputeShapeDeformation(const KZemMesh* mesh, KZemVector4* vertices,
                                        const KZemGeometry* original = nullptr);

/// Applies the first skin, in the link mode of its first cluster. `globalPosition` is that of the mesh's
/// node.
ZEMSDK_API void ComputeLinkDeformation(const KZemXMatrix& globalPosition, const KZemMesh* mesh,
                                       KZemVector4* vertices);

/// What `ComputeLinkDeformation` does to each control point, for callers that have normals to turn as well.
class ZEMSDK_API KSkinPose {
public:
    KSkinPose(const KZemXMatrix& globalPosition, const KZemMesh& mesh);

    /// Without a skin, or without a cluster.
    bool IsEmpty() const { return mWeights.empty(); }

    /// Whether most of the mesh comes out inside out.
    bool IsMirror() const;

    // A control point that no cluster moves, or that isn't there, leaves the vector as it is.

    KZemVector4 MovePoint(int controlPoint, const KZemVector4& point) const;
    /// Keeps w, and doesn't normalise.
    KZemVector4 TurnDirection(int controlPoint, const KZemVector4& direction) const;

private:
    int mLinkMode = 0;
    std::vector<KZemXMatrix> mMatrices;
    std::vector<double> mWeights;
};

}  // namespace deformation

}  // namespace zemsdk_vq_infra
