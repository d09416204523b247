#pragma once

#include <array>
#include <optional>
#include <vector>

#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Finds the triangle that a line hits closest to a given point, with a tree of bounding boxes.
///
/// Contains the polygons up to the first one that isn't a triangle or refers to a missing control point.
/// Don't change the mesh while you use the tree.
class KZemTriangleTree {
public:
    struct KHit {
        int mPolygon;
        /// The distance between the given point and the hit, divided by the length of the direction.
        double mDistance;
        /// The barycentric coordinates of the hit for the second (`mSecond`) and the third corner (`mThird`).
        double mSecond;
        double mThird;
    };

    explicit KZemTriangleTree(const KZemMesh& mesh);

    bool HasAllPolygons() const { return mHasAllPolygons; }
    /// Returns the triangle that the line hits closest to `point`. The line extends in both directions. If
    /// several triangles are equally close, returns the one with the lowest index.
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
        /// The sum of the three corners, by which the tree is divided.
        KTriple mCentre;
        int mPolygon;
    };

    struct KNode {
        /// Returns a lower bound for the distance of hits on the triangles of the node, or infinity if none
        /// of them can be hit.
        double GetLeastDistance(const KZemVector4& point, const KZemVector4& direction) const;

        /// The bounds of the corners of all triangles.
        KBox mCorners;
        /// The bounds of the triangles' normals: the cross products of two sides, divided by the lengths of
        /// these sides. They show whether all triangles are too narrow to be hit, or almost parallel to the
        /// line.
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
    /// plus `tolerance`, since hits in this range count as equally close.
    void Search(const KNode& node, const KZemVector4& point, const KZemVector4& direction, double tolerance,
                double& reach, std::vector<KHit>& hits) const;

    const KZemMesh& mMesh;
    const KZemVector4* mPoints;
    bool mHasAllPolygons = true;
    std::vector<KTriangle> mTriangles;
    std::vector<KNode> mNodes;
};

}  // namespace zemsdk_vq_infra
