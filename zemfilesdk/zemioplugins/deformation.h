#pragma once

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/layer_element.h"
#include "zemfilesdk/math/affine_matrix.h"

namespace zemsdk_vq_infra {

class KZemGeometry;
class KZemMesh;
class KZemNode;
class KZemShape;

/// Functions that bake shapes and skins into the control points of meshes, for file formats without shapes
/// and skins. They ignore animation: bones and shape weights have their default values.
///
/// The array `vertices` must contain an element for each control point of the mesh. Functions with this
/// parameter do nothing if `mesh` or `vertices` is null.
namespace deformation {

/// Returns the local matrix of a node, calculated from the default values of its translation, rotation and
/// scaling. Ignores animation, pivots, pre-rotation and post-rotation. Returns the identity matrix if `node`
/// is null.
ZEMSDK_API KZemXMatrix GetLocalPosition(const KZemNode* node);
/// Returns the global matrix of a node: the product of the `GetLocalPosition` matrices of the node and its
/// ancestors.
ZEMSDK_API KZemXMatrix GetGlobalPosition(const KZemNode* node);

// Arithmetic with all 16 elements of a matrix. The operators of `KZemXMatrix` don't scale the translation.

/// Adds `source` to `destination`.
ZEMSDK_API void MatrixAdd(KZemXMatrix& destination, const KZemXMatrix& source);
/// Adds `value` to the four elements of the diagonal.
ZEMSDK_API void MatrixAddToDiagonal(KZemXMatrix& matrix, double value);
/// Multiplies each element by `value`.
ZEMSDK_API void MatrixScale(KZemXMatrix& matrix, double value);

// Deformation of meshes.

/// Moves `vertices` by the offsets of the mesh's shapes. Each offset is multiplied by the default weight of
/// its shape, where 100 means the full offset.
///
/// The meshes of `KZemExportMesh` have shapes without weights. For such a mesh, pass the node's geometry as
/// `original`. The function then uses the weights of the shapes with the same names in `original`.
ZEMSDK_API void ComputeShapeDeformation(const KZemMesh* mesh, KZemVector4* vertices,
                                        const KZemGeometry* original = nullptr);

/// Deforms `vertices` by the first skin of the mesh. The link mode of the skin's first cluster applies to all
/// its clusters. `globalPosition` is the global matrix of the mesh's node.
ZEMSDK_API void ComputeLinkDeformation(const KZemXMatrix& globalPosition, const KZemMesh* mesh,
                                       KZemVector4* vertices);

/// The deformation of a mesh by its first skin. Unlike `ComputeLinkDeformation`, this class can also
/// transform normals, tangents and binormals.
class ZEMSDK_API KSkinPose {
public:
    /// Creates a pose that doesn't change anything.
    KSkinPose() = default;
    /// Calculates the deformation of each control point. `globalPosition` is the global matrix of the mesh's
    /// node.
    KSkinPose(const KZemXMatrix& globalPosition, const KZemMesh& mesh);

    /// Whether the mesh has no skin, or a skin without clusters. The pose then doesn't change anything.
    bool IsEmpty() const { return mWeights.empty(); }

    /// Whether the skin mirrors more than half of the control points. The mesh is then inside out, unless you
    /// reverse the winding of its polygons.
    bool IsMirror() const;

    // Transformation of points and directions. `MovePoint` and `TurnDirection` return the vector unchanged if
    // no cluster influences control point `controlPoint`, or if this index is out of range.

    /// Returns the position to which the skin moves `point`, with the weights of control point
    /// `controlPoint`.
    KZemVector4 MovePoint(int controlPoint, const KZemVector4& point) const;
    /// Returns a normal, tangent or binormal after the deformation, with the weights of control point
    /// `controlPoint`. The result has the length and the `w` of `direction`. Returns `direction` unchanged if
    /// the skin scales it to zero length.
    KZemVector4 TurnDirection(int controlPoint, const KZemVector4& direction,
                              KZemLayerElement::ELayerElementType type = KZemLayerElement::eNormal) const;

private:
    int mLinkMode = 0;
    std::vector<KZemXMatrix> mMatrices;
    std::vector<double> mWeights;
};

/// Bakes the shapes and the first skin into the control points, normals, tangents and binormals of a mesh. If
/// the skin mirrors the mesh, also reverses the winding of the polygons. `ComputeLinkDeformation` describes
/// `globalPosition`, and `ComputeShapeDeformation` describes `original`.
///
/// Shapes change normals in the same way as points: by the offset from the mesh's normals to the shape's
/// normals. If a shape has one normal per control point, all corners at this point get the same offset, so
/// hard edges stay hard. A shape without normals doesn't change the normals of the mesh. The same rules apply
/// to tangents and binormals.
ZEMSDK_API void DeformMesh(const KZemXMatrix& globalPosition, KZemMesh& mesh,
                           const KZemGeometry* original = nullptr);
/// Bakes a single shape into the mesh at full weight. Normals, tangents and binormals change in the same way
/// as with `DeformMesh`. Ignores the mesh's own shapes and skins.
ZEMSDK_API void ApplyShape(const KZemShape& shape, KZemMesh& mesh);

}  // namespace deformation

}  // namespace zemsdk_vq_infra
