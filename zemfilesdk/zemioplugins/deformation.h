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

/// Bakes shapes and skins into the control points of meshes, for file formats without shapes and skins.
/// Ignores the animation of bones and shape weights.
///
/// The functions expect that `vertices` contains an element for each control point of the mesh. They do
/// nothing if `mesh` or `vertices` is null.
namespace deformation {

/// Returns the local matrix of a node, from only its translation, rotation and scaling. Ignores pivots,
/// pre-rotation and post-rotation. Returns the identity matrix if `node` is null.
ZEMSDK_API KZemXMatrix GetLocalPosition(const KZemNode* node);
/// Returns the global matrix of a node: the product of the `GetLocalPosition` matrices of the node and its
/// ancestors.
ZEMSDK_API KZemXMatrix GetGlobalPosition(const KZemNode* node);

// Arithmetic with all 16 elements of a matrix. The operators of `KZemXMatrix` leave some elements unchanged.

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
/// If `mesh` is a copy of another geometry, it has no weights. Pass the other geometry as `original` to use
/// the weights of its shapes with the same names.
ZEMSDK_API void ComputeShapeDeformation(const KZemMesh* mesh, KZemVector4* vertices,
                                        const KZemGeometry* original = nullptr);

/// Deforms `vertices` by the first skin of the mesh, in the link mode of the skin's first cluster.
/// `globalPosition` is the global matrix of the mesh's node.
ZEMSDK_API void ComputeLinkDeformation(const KZemXMatrix& globalPosition, const KZemMesh* mesh,
                                       KZemVector4* vertices);

/// The deformation by the first skin of a mesh, calculated for each control point. `ComputeLinkDeformation`
/// deforms only points. This class also transforms normals, tangents and binormals.
class ZEMSDK_API KSkinPose {
public:
    /// Creates a pose that doesn't change anything.
    KSkinPose() = default;
    /// Calculates the pose of the skin. `globalPosition` is the global matrix of the mesh's node.
    KSkinPose(const KZemXMatrix& globalPosition, const KZemMesh& mesh);

    /// Whether the pose doesn't change anything, because the mesh has no skin or the skin has no clusters.
    bool IsEmpty() const { return mWeights.empty(); }

    /// Whether the skin mirrors more than half of the control points. The mesh is then inside out, unless you
    /// reverse the winding of its polygons.
    bool IsMirror() const;

    // Transformation of points and directions. `MovePoint` and `TurnDirection` return the vector unchanged if
    // no cluster influences the control point, or if its index is out of range.

    /// Returns the deformed position of a point. `controlPoint` is the index of the control point whose
    /// weights are used.
    KZemVector4 MovePoint(int controlPoint, const KZemVector4& point) const;
    /// Transforms a normal, tangent or binormal at a control point. The result keeps the length and `w` of
    /// `direction`. Returns `direction` unchanged if the skin scales it to zero length.
    KZemVector4 TurnDirection(int controlPoint, const KZemVector4& direction,
                              KZemLayerElement::ELayerElementType type = KZemLayerElement::eNormal) const;

private:
    int mLinkMode = 0;
    std::vector<KZemXMatrix> mMatrices;
    std::vector<double> mWeights;
};

/// Bakes the shapes and the first skin into the control points, normals, tangents and binormals of a mesh.
/// Also reverses the winding of its polygons if the skin mirrors it. `ComputeLinkDeformation` and
/// `ComputeShapeDeformation` describe the parameters.
///
/// Shapes change normals in the same way as points: by the offset from the mesh's normals to those of the
/// shape. If a shape has one normal per control point, all corners at this point get the same offset, so hard
/// edges stay hard. A shape without normals doesn't change the normals of the mesh. Tangents and binormals
/// are treated like normals.
ZEMSDK_API void DeformMesh(const KZemXMatrix& globalPosition, KZemMesh& mesh,
                           const KZemGeometry* original = nullptr);
/// Bakes `shape`, one of the mesh's shapes, into the mesh like `DeformMesh`, but at full weight. Ignores
/// other shapes and skins.
ZEMSDK_API void ApplyShape(const KZemShape& shape, KZemMesh& mesh);

}  // namespace deformation

}  // namespace zemsdk_vq_infra
