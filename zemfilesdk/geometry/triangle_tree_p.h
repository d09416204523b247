#pragma once

#include <array>
#include <optional>
#include <vector>

#include "zemfilesdk/math/vector.h"

namespace zemsdk_vq_infra {

class KZemMesh;

/// Finds the triangle of a mesh that a line meets nearest to a point on it, in a tree of boxes.
///
/// It holds the polygons before the first that is no triangle over the mesh's control points. The mesh must
/// not change while it is used.
class KZemTriangleTree {
public:
    struct KHit {
        int mPolygon;
        /// From the point, in lengths of the direction.
        double mDistance;
        /// The shares of the second and the third corner in the point that is hit.
        double mSecond;
        double mThird;
    };

    explicit KZemTriangleTree(const KZemMesh& mesh);

    bool HasAllPolygons() const { return mHasAllPolygons; }
    /// The line has no end in either direction. Of triangles that are equally near the lowest is hit.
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
        /// What the tree is split by.
        KTriple mCentre;
        int mPolygon;
    };

    struct KNode {
        /// None of its triangles is hit at less; infinite when none can be hit.
        double GetLeastDistance(const KZemVector4& point, const KZemVector4& direction) const;

        KBox mCorners;
        /// Of the cross products of the sides, in shares of their lengths. It tells of triangles that are too
        /// narrow or too oblique to be hit, however many of them the line comes near.
        KBox mNormals;
        /// Its run of `mTriangles`.
        int mBegin = 0;
        int mEnd = 0;
        /// The first of its two children, which stand side by side; 0 in a leaf.
        int mChildren = 0;
    };

    std::array<const KZemVector4*, 3> GetCorners(int polygon) const;
    std::optional<KHit> Intersect(int polygon, const KZemVector4& point, const KZemVector4& direction) const;
    void Build(int index, int begin, int end);
    /// Adds what is hit within `reach`, which shrinks to what counts as equally near as the nearest.
    void Search(const KNode& node, const KZemVector4& point, const KZemVector4& direction, double tolerance,
                double& reach, std::vector<KHit>& hits) const;

    const KZemMesh& mMesh;
    const KZemVector4* mPoints;
    bool mHasAllPolygons = true;
    std::vector<KTriangle> mTriangles;
    std::vector<KNode> mNodes;
};

}  // namespace zemsdk_vq_infra
