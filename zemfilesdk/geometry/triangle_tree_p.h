#pragma once

#include <array>
#include <optional>
#include <vector>

#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// A tree of bounding boxes for the triangles of a mesh. Finds the triangle that a line hits closest to a
/// given point.
///
/// If a polygon isn't a triangle or refers to a missing control point, the tree only contains the polygons
/// before it. Don't change the mesh while you use the tree.
class KZemTriangleTree {
public:
    struct KHit {
        int mPolygon;
        /// The distance between the given point and the hit, divided by the length of the line's direction
        /// vector.
        double mDistance;
        /// The position of the hit in the triangle: the barycentric coordinates for the second and the third
        /// corner.
        double mSecond;
        double mThird;
    };

    explicit KZemTriangleTree(const KZemMesh& mesh);

    bool HasAllPolygons() const { return mHasAllPolygons; }
    /// Returns the triangle that a line hits closest to `point`, or nothing if the line hits none. The line
    /// passes through `point` and extends in both directions. If several triangles are equally close, returns
    /// the one with the lowest index.
    std::optional<KHit> FindHit(const KZemVector4& point, const KZemVector4& direction) const;

private:
    using KTriple = std::array<double, 3>;

    struct KBox {
        KBox();
        void Add(const KTriple& low, const KTriple& high);

        KTriple mLow;
        KTriple mHigh;
    };

    struct KTriangle {
        /// The sum of the three corners. The triangles are divided among the branches of the tree by these
        /// sums.
        KTriple mCornerSum;
        int mPolygon;
    };

    struct KNode {
        /// Returns a lower bound for the `KHit::mDistance` of hits in this node, or infinity if none of its
        /// triangles can be hit.
        double GetLeastDistance(const KZemVector4& point, const KZemVector4& direction) const;

        /// The bounds of the triangles in the node.
        KBox mCorners;
        /// The bounds of the triangles' normals. A normal is the cross product of two sides, divided by the
        /// lengths of both, so it is short if the triangle is narrow. The bounds show whether all triangles
        /// are too narrow to be hit, or too parallel to the line.
        KBox mNormals;
        /// The triangles of the node are `mTriangles[mBegin]` to `mTriangles[mEnd - 1]`.
        int mBegin = 0;
        int mEnd = 0;
        /// The index of the first child in `mNodes`, or 0 if the node is a leaf. The second child follows the
        /// first.
        int mChildren = 0;
    };

    std::array<const KZemVector4*, 3> GetCorners(int polygon) const;
    std::optional<KHit> Intersect(int polygon, const KZemVector4& point, const KZemVector4& direction) const;
    void Build(int index, int begin, int end);
    /// Adds hits up to the distance `reach` to `hits`. Reduces `reach` to the distance of the closest hit
    /// plus `tolerance`, since hits within the tolerance count as equally close.
    void Search(const KNode& node, const KZemVector4& point, const KZemVector4& direction, double tolerance,
                double& reach, std::vector<KHit>& hits) const;

    const KZemMesh& mMesh;
    const KZemVector4* mPoints;
    bool mHasAllPolygons = true;
    std::vector<KTriangle> mTriangles;
    std::vector<KNode> mNodes;
};

}  // namespace zemsdk_vq_infra
