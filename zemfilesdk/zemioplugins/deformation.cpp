#include "zemfilesdk/zemioplugins/deformation.h"

#include <algorithm>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/skin.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/surface_directions_p.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra::deformation {

namespace {

constexpr int kElementCount = 16;
constexpr double kFullShapeWeight = 100;

std::vector<KZemCluster*> ListClustersOfFirstSkin(const KZemMesh& mesh)
{
    if (mesh.GetDeformerCount(KZemDeformer::eSkin) < 1) return {};
    const KZemSkin* skin = KZemCheckedCast<KZemSkin>(mesh.GetDeformer(0, KZemDeformer::eSkin));
    return skin ? KZemListSources<KZemCluster>(*skin) : std::vector<KZemCluster*>();
}

/// How the link has moved against the reference since they were bound.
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
    // The link isn't inverted there and back: a bone that is scaled to nothing has no inverse.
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
    for (int i = 0; i < mesh->GetShapeCount(); ++i) {
        const KZemShape* shape = mesh->GetShape(i);
        const double weight =
            (original ? original : mesh)->GetDefaultShape(mesh->GetShapeName(i)) / kFullShapeWeight;
        if (!shape || weight == 0) continue;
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
        mirroredCount += KZemIsMirror(matrix);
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

KZemVector4 KSkinPose::TurnDirection(int controlPoint, const KZemVector4& direction) const
{
    KZemVector4 turned = MovePoint(controlPoint, direction) - MovePoint(controlPoint, KZemVector4(0, 0, 0));
    turned.w = direction.w;
    return turned;
}

void ComputeLinkDeformation(const KZemXMatrix& globalPosition, const KZemMesh* mesh, KZemVector4* vertices)
{
    if (!mesh || !vertices) return;
    const KSkinPose pose(globalPosition, *mesh);
    for (int i = 0, count = mesh->GetControlPointsCount(); i < count; ++i)
        vertices[i] = pose.MovePoint(i, vertices[i]);
}

}  // namespace zemsdk_vq_infra::deformation
