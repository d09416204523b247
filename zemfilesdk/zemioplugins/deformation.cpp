#include "zemfilesdk/zemioplugins/deformation.h"

#include <algorithm>
#include <unordered_set>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/mesh_corners_p.h"
#include "zemfilesdk/geometry/shape_normals_p.h"
#include "zemfilesdk/geometry/surface_directions_p.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/zemioplugins/export_mesh.h"

namespace zemsdk_vq_infra::deformation {

namespace {

using KElement = KZemLayerElement;
using KDirections = KZemLayerElementTemplate<KZemVector4>;

constexpr int kElementCount = 16;
constexpr double kFullShapeWeight = 100;

struct KWeightedShape {
    const KZemShape* mShape;
    double mWeight;
};

/// Returns the shapes whose default weight isn't 0. In the result, a weight of 1 means the full offset.
std::vector<KWeightedShape> ListActiveShapes(const KZemMesh& mesh, const KZemGeometry* original)
{
    std::vector<KWeightedShape> shapes;
    for (int i = 0; i < mesh.GetShapeCount(); ++i) {
        const double weight =
            (original ? original : &mesh)->GetDefaultShape(mesh.GetShapeName(i)) / kFullShapeWeight;
        if (const KZemShape* shape = weight != 0 ? mesh.GetShape(i) : nullptr)
            shapes.push_back({shape, weight});
    }
    return shapes;
}

std::vector<KZemCluster*> ListClustersOfFirstSkin(const KZemMesh& mesh)
{
    if (mesh.GetDeformerCount(KZemDeformer::eSkin) < 1) return {};
    const KZemSkin* skin = KZemCheckedCast<KZemSkin>(mesh.GetDeformer(0, KZemDeformer::eSkin));
    return skin ? KZemListSources<KZemCluster>(*skin) : std::vector<KZemCluster*>();
}

/// Returns the matrix by which a cluster moves control points. It describes how the cluster's bone has moved
/// since the skin was bound, relative to the mesh's node. In additive mode, the movement is relative to the
/// cluster's associate model instead, if there is one.
KZemXMatrix GetVertexTransform(KZemCluster& cluster, bool isAdditive, const KZemXMatrix& globalPosition)
{
    KZemXMatrix referenceAtBinding, linkAtBinding;
    KZemXMatrix reference = globalPosition;
    if (KZemNode* associate = isAdditive ? cluster.GetAssociateModel() : nullptr) {
        cluster.GetTransformAssociateModelMatrix(referenceAtBinding);
        reference = associate->GetGlobalFromDefaultTake();
    } else {
        cluster.GetTransformMatrix(referenceAtBinding);
    }
    cluster.GetTransformLinkMatrix(linkAtBinding);
    // Don't rewrite this with the inverse of the link's current matrix: a bone with a scaling of 0 has none.
    return reference.Inverse() * cluster.GetLink()->GetGlobalFromDefaultTake() *
           (linkAtBinding.Inverse() * referenceAtBinding);
}

}  // namespace

// Positions.

KZemXMatrix GetLocalPosition(const KZemNode* node)
{
    KZemXMatrix position;
    if (!node) return position;
    KZemVector4 value;
    position.SetT(node->GetDefaultT(value));
    position.SetR(node->GetDefaultR(value));
    position.SetS(node->GetDefaultS(value));
    return position;
}

KZemXMatrix GetGlobalPosition(const KZemNode* node)
{
    KZemXMatrix position = GetLocalPosition(node);
    while (node && (node = node->GetParent())) position = GetLocalPosition(node) * position;
    return position;
}

// Matrices.

void MatrixAdd(KZemXMatrix& destination, const KZemXMatrix& source)
{
    double* sums = destination;
    const double* terms = source;
    for (int i = 0; i < kElementCount; ++i) sums[i] += terms[i];
}

void MatrixAddToDiagonal(KZemXMatrix& matrix, double value)
{
    for (int i = 0; i < 4; ++i) matrix[i][i] += value;
}

void MatrixScale(KZemXMatrix& matrix, double value)
{
    double* elements = matrix;
    for (int i = 0; i < kElementCount; ++i) elements[i] *= value;
}

// Shapes.

void ComputeShapeDeformation(const KZemMesh* mesh, KZemVector4* vertices, const KZemGeometry* original)
{
    if (!mesh || !vertices || mesh->GetShapeCount() == 0) return;
    const int count = mesh->GetControlPointsCount();
    const std::vector<KZemVector4> input(vertices, vertices + count);
    for (const auto [shape, weight] : ListActiveShapes(*mesh, original)) {
        const KZemVector4* targets = shape->GetControlPoints();
        for (int k = 0, end = std::min(count, shape->GetControlPointsCount()); k < end; ++k)
            vertices[k] += (targets[k] - input[k]) * weight;
    }
}

// Skins.

KSkinPose::KSkinPose(const KZemXMatrix& globalPosition, const KZemMesh& mesh)
{
    const std::vector<KZemCluster*> clusters = ListClustersOfFirstSkin(mesh);
    if (clusters.empty()) return;
    mLinkMode = clusters.front()->GetLinkMode();
    const bool isAdditive = mLinkMode == KZemCluster::eAdditive;
    const int count = mesh.GetControlPointsCount();
    mWeights.resize(count);
    mMatrices.resize(count);
    if (!isAdditive) {
        for (KZemXMatrix& matrix : mMatrices) MatrixScale(matrix, 0);
    }

    for (KZemCluster* cluster : clusters) {
        if (!cluster->GetLink()) continue;
        const KZemXMatrix transform = GetVertexTransform(*cluster, isAdditive, globalPosition);
        for (int k = 0; k < cluster->GetControlPointIndicesCount(); ++k) {
            const int point = cluster->GetControlPointIndices()[k];
            const double weight = cluster->GetControlPointWeights()[k];
            if (weight == 0 || point < 0 || point >= count) continue;
            KZemXMatrix influence = transform;
            MatrixScale(influence, weight);
            if (isAdditive) {
                MatrixAddToDiagonal(influence, 1 - weight);
                mMatrices[point] = influence * mMatrices[point];
                mWeights[point] = 1;
            } else {
                MatrixAdd(mMatrices[point], influence);
                mWeights[point] += weight;
            }
        }
    }
}

bool KSkinPose::IsMirror() const
{
    size_t mirroredCount = 0;
    for (size_t point = 0; point < mWeights.size(); ++point) {
        if (mWeights[point] == 0) continue;
        KZemXMatrix matrix = mMatrices[point];
        if (mLinkMode == KZemCluster::eTotal1) MatrixAddToDiagonal(matrix, 1 - mWeights[point]);
        mirroredCount += KZemReversesWinding(matrix);
    }
    return 2 * mirroredCount > mWeights.size();
}

KZemVector4 KSkinPose::MovePoint(int controlPoint, const KZemVector4& point) const
{
    const double weight = size_t(controlPoint) < mWeights.size() ? mWeights[controlPoint] : 0;
    if (weight == 0) return point;
    KZemVector4 moved = mMatrices[controlPoint].MultT(point);
    if (mLinkMode == KZemCluster::eNormalize) moved /= weight;
    if (mLinkMode == KZemCluster::eTotal1) moved += point * (1 - weight);
    return moved;
}

KZemVector4 KSkinPose::TurnDirection(int controlPoint, const KZemVector4& direction,
                                     KElement::ELayerElementType type) const
{
    const double weight = size_t(controlPoint) < mWeights.size() ? mWeights[controlPoint] : 0;
    if (weight == 0) return direction;
    KZemXMatrix transform = mMatrices[controlPoint];
    // `MovePoint` divides by `weight`. Here, only the sign of `weight` matters, because
    // `KZemTransformDirection` keeps the length of the direction.
    if (mLinkMode == KZemCluster::eNormalize && weight < 0) MatrixScale(transform, -1);
    if (mLinkMode == KZemCluster::eTotal1 && weight != 1) MatrixAddToDiagonal(transform, 1 - weight);
    return KZemTransformDirection(type, transform, direction);
}

void ComputeLinkDeformation(const KZemXMatrix& globalPosition, const KZemMesh* mesh, KZemVector4* vertices)
{
    if (!mesh || !vertices) return;
    const KSkinPose pose(globalPosition, *mesh);
    for (int i = 0, count = mesh->GetControlPointsCount(); i < count; ++i)
        vertices[i] = pose.MovePoint(i, vertices[i]);
}

// Normals, tangents and binormals.

namespace {

bool IsByPoint(const KDirections& directions)
{
    return directions.GetMappingMode() == KElement::eByControlPoint;
}

KDirections* FindDirections(const KZemLayer* layer, KElement::ELayerElementType type)
{
    return layer ? static_cast<KDirections*>(const_cast<KElement*>(layer->GetLayerElementOfType(type)))
                 : nullptr;
}

/// Adds the offsets of shapes to the normals, tangents or binormals in a layer element of a mesh. The offsets
/// are calculated with normalized vectors.
class KDirectionOffsets {
public:
    KDirectionOffsets(const KZemMesh& mesh, const KDirections& own) : mMesh(mesh), mOwn(own) {}

    void Add(const KDirections& shaped, double weight)
    {
        // Skip the shape's vectors if they are equal to those of the mesh. This is common in files, and the
        // offsets would be zero.
        if (shaped.GetMappingMode() == mOwn.GetMappingMode() &&
            shaped.GetReferenceMode() == mOwn.GetReferenceMode() &&
            shaped.GetDirectArray().IsEqual(mOwn.GetDirectArray()) &&
            (mOwn.GetReferenceMode() == KElement::eDirect ||
             shaped.GetIndexArray().IsEqual(mOwn.GetIndexArray()))) {
            return;
        }
        const bool isRelativeToMean = IsByPoint(shaped) && !IsByPoint(mOwn);
        if (isRelativeToMean && mMeans.empty()) mMeans = KZemListPointNormals(mMesh, &mOwn);
        mShapes.push_back({KZemCornerValues<KZemVector4>(&shaped), weight, isRelativeToMean});
        mIsByPoint &= IsByPoint(shaped);
    }

    bool IsEmpty() const { return mShapes.empty(); }
    /// Whether all corners at a control point get the same offset.
    bool AreByPoint() const { return mIsByPoint; }

    /// Returns the sum of `direction` and the offsets for `corner`, scaled to the length of `direction`.
    /// Returns `direction` unchanged if the offsets or the sum are zero.
    KZemVector4 AddTo(const KZemVector4& direction, const KZemCorner& corner) const
    {
        constexpr double kNothing = 1e-9;

        KZemVector4 own = direction, sum(0, 0, 0, 0);
        own.Normalize();
        for (const KShaped& shape : mShapes) {
            KZemVector4 to = shape.mValues.Get(corner);
            if (!shape.mIsRelativeToMean && std::equal(&to.x, &to.x + 3, &direction.x)) continue;
            if (shape.mIsRelativeToMean && size_t(corner.mControlPoint) >= mMeans.size()) continue;
            const KZemVector4& from = shape.mIsRelativeToMean ? mMeans[size_t(corner.mControlPoint)] : own;
            if (from.SquareLength() == 0 || to.SquareLength() == 0) continue;
            to.Normalize();
            sum += (to - from) * shape.mWeight;
        }
        if (sum.SquareLength() == 0) return direction;
        KZemVector4 moved = own + sum;
        const double length = moved.Length();
        if (length < kNothing) return direction;
        moved *= direction.Length() / length;
        moved.w = direction.w;
        return moved;
    }

private:
    struct KShaped {
        KZemCornerValues<KZemVector4> mValues;
        double mWeight;
        /// Whether the offset is relative to the mean of the mesh's vectors at the control point. This is the
        /// case if the shape has one vector per control point, but the mesh doesn't.
        bool mIsRelativeToMean;
    };

    const KZemMesh& mMesh;
    const KDirections& mOwn;
    std::vector<KZemVector4> mMeans;
    std::vector<KShaped> mShapes;
    bool mIsByPoint = true;
};

/// Applies the offsets of the shapes and the pose of the skin to the vectors in `element`.
///
/// Corners that shared a vector can need different vectors after the deformation. So `element` gets one
/// vector per corner, unless `element` and the shapes all have one vector per control point.
void DeformDirections(const KZemMesh& mesh, KElement::ELayerElementType type, KDirections& element,
                      const KDirectionOffsets& offsets, const KSkinPose& pose)
{
    const KZemCornerValues<KZemVector4> old(&element);
    if (old.GetValues().empty()) return;

    std::vector<KZemVector4> values;
    std::vector<int> indices;
    bool isChanged = !pose.IsEmpty();
    const auto deform = [&](const KZemCorner& corner) {
        const int entry = old.FindEntry(corner);
        indices.push_back(entry == old.kNone ? entry : int(values.size()));
        if (entry == old.kNone) return;
        const KZemVector4& direction = old.GetValues()[size_t(entry)];
        values.push_back(offsets.IsEmpty() ? direction : offsets.AddTo(direction, corner));
        isChanged |= !std::equal(&direction.x, &direction.x + 3, &values.back().x);
        values.back() = pose.TurnDirection(corner.mControlPoint, values.back(), type);
    };
    const bool isByPoint = IsByPoint(element) && offsets.AreByPoint();
    const int count = isByPoint ? mesh.GetControlPointsCount() : mesh.GetPolygonVertexCount();
    values.reserve(size_t(count));
    indices.reserve(size_t(count));
    if (isByPoint) {
        for (int point = 0; point < mesh.GetControlPointsCount(); ++point) deform({-1, -1, point});
    } else {
        const int* points = mesh.GetPolygonVertices();
        for (int polygon = 0; polygon < mesh.GetPolygonCount(); ++polygon) {
            const int start = mesh.GetPolygonIndex(polygon);
            for (int corner = start; corner < start + mesh.GetPolygonSize(polygon); ++corner)
                deform({polygon, corner, points[corner]});
        }
    }
    if (!isChanged) return;

    const bool isComplete = values.size() == indices.size();
    if (isComplete) indices.clear();
    if (!isByPoint) element.SetMappingMode(KElement::eByPolygonVertex);
    element.SetReferenceMode(isComplete ? KElement::eDirect : KElement::eIndexToDirect);
    KZemAssignItems(element.GetDirectArray(), values.data(), int(values.size()));
    KZemAssignItems(element.GetIndexArray(), indices.data(), int(indices.size()));
}

void DeformDirections(KZemMesh& mesh, const std::vector<KWeightedShape>& shapes, const KSkinPose& pose)
{
    std::unordered_set<const KDirections*> seen;
    for (const auto type : {KElement::eNormal, KElement::eBinormal, KElement::eTangent}) {
        // Match layer elements by their order: the second element with normals in a shape belongs to the
        // second one in the mesh, even if they are in different layers.
        int number = -1;
        for (int i = 0; const KZemLayer* layer = mesh.GetLayer(i); ++i) {
            KDirections* directions = FindDirections(layer, type);
            if (directions) ++number;
            if (!directions || !seen.insert(directions).second) continue;
            KDirectionOffsets offsets(mesh, *directions);
            for (const auto [shape, weight] : shapes) {
                if (const KDirections* shaped = FindDirections(shape->GetLayer(number, type), type))
                    offsets.Add(*shaped, weight);
            }
            if (!offsets.IsEmpty() || !pose.IsEmpty())
                DeformDirections(mesh, type, *directions, offsets, pose);
        }
    }
}

}  // namespace

void DeformMesh(const KZemXMatrix& globalPosition, KZemMesh& mesh, const KZemGeometry* original)
{
    const KSkinPose pose(globalPosition, mesh);
    DeformDirections(mesh, ListActiveShapes(mesh, original), pose);
    KZemVector4* points = mesh.GetControlPoints();
    ComputeShapeDeformation(&mesh, points, original);
    if (pose.IsEmpty()) return;
    for (int i = 0; i < mesh.GetControlPointsCount(); ++i) points[i] = pose.MovePoint(i, points[i]);
    if (pose.IsMirror()) KZemReverseWinding(mesh);
}

void ApplyShape(const KZemShape& shape, KZemMesh& mesh)
{
    DeformDirections(mesh, {{&shape, 1}}, {});
    std::copy_n(shape.GetControlPoints(),
                std::min(shape.GetControlPointsCount(), mesh.GetControlPointsCount()),
                mesh.GetControlPoints());
}

}  // namespace zemsdk_vq_infra::deformation
