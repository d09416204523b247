#pragma once

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

class KZemBoundary;
class KZemNurbsSurface;

/// A NURBS surface of which only some regions of the parameter space are kept. A region is an outer boundary
/// that runs counter-clockwise, followed by its holes.
///
/// The surface and the boundaries are its sources, and outlive it; `ClearBoundaries` destroys the latter.
class ZEMSDK_API KZemTrimNurbsSurface : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemTrimNurbsSurface);

public:
    /// This surface's boundaries are destroyed, and copies of the other's take their place. The NURBS surface
    /// is shared within a document; a copy that leaves it gets one of its own.
    KZemTrimNurbsSurface& operator=(const KZemTrimNurbsSurface& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// Disconnects the one that was set before.
    void SetNurbsSurface(const KZemNurbsSurface* surface);
    KZemNurbsSurface* GetNurbsSurface();
    const KZemNurbsSurface* GetNurbsSurface() const;

    void SetFlipNormals(bool flip) { mFlipNormals = flip; }
    bool GetFlipNormals() const { return mFlipNormals; }

    // Regions. After `BeginTrimRegion` or `EndTrimRegion` the next boundary opens a new one.

    void BeginTrimRegion() { mOpensRegion = true; }
    void EndTrimRegion() { mOpensRegion = true; }
    /// Sets the boundary's outer flag by its place. One that was created in the surface, or connected to it,
    /// is in no region before; one that is in a region is refused. A failure changes nothing.
    bool AddBoundary(KZemBoundary* boundary);
    int GetTrimRegionCount() const { return int(mRegionEnds.size()); }
    /// -1 when there is no such region.
    int GetBoundaryCount(int region = 0) const;
    /// An index past the region's last boundary reaches into the next regions. Null when there is none.
    KZemBoundary* GetBoundary(int index, int region = 0);
    const KZemBoundary* GetBoundary(int index, int region = 0) const;
    /// Destroys the boundaries and forgets the regions.
    void ClearBoundaries();
    /// Adds the other's regions, with deep clones of their boundaries.
    void CopyBoundaries(const KZemTrimNurbsSurface& other);
    /// Finds the regions from the outer flags, for those that were set after their boundaries were connected.
    /// The first boundary always becomes an outer one.
    void RebuildRegions();

    /// Whether there is a surface, the outer boundary runs counter-clockwise, and all pass
    /// `KZemBoundary::IsValid`.
    bool IsValid(int region, bool mustClose = true) const;
    /// Whether all regions are valid; true when there is none.
    bool IsValid(bool mustClose = true) const;

    // Control points and shapes are those of the NURBS surface. Without one, all but the count of the points
    // and their setters record `eNoSurface`.

    int GetControlPointsCount() const override;
    KZemVector4* GetControlPoints() const override;
    void SetControlPointAt(const KZemVector4& point, int index) override;
    void SetControlPointAt(const KZemVector4& point, const KZemVector4& normal, int index,
                           bool search = false) override;

    /// On a node, the trimmed surface also gets a property and channels for the shape's weight.
    int AddShape(KZemShape* shape, const char* name) override;
    void ClearShape() override;
    int GetShapeCount() const override;
    const KZemShape* GetShape(int index) const override;
    KZemShape* GetShape(int index) override;
    const char* GetShapeName(int index) const override;
    KFCurve* GetShapeChannel(int index, bool create = false, const char* takeName = nullptr) override;
    using KZemGeometry::GetShapeChannel;

protected:
    bool ConnecNotify(const KZemConnectEvent& event) override;
    void SetDocumentOfParts(KZemDocument* document) override;

private:
    /// Records the error when there is none.
    KZemNurbsSurface* RequireSurface() const;
    /// Enters one more boundary into the table, and makes its flag agree.
    void CountBoundary(KZemObject* boundary, bool isOuter);
    /// Takes one out of the table that is about to go. The other boundaries stay in their regions.
    void DiscountBoundary(const KZemObject* boundary);
    bool IsUnplaced(const KZemObject* boundary) const;
    /// Among those of all regions. Null when there is none.
    KZemObject* GetPlaced(int index) const;
    int GetRegionStart(int region) const { return region > 0 ? mRegionEnds[region - 1] : 0; }

    bool mFlipNormals = false;
    /// For each region, how many boundaries it and those before it have.
    std::vector<int> mRegionEnds;
    bool mOpensRegion = true;
    /// Boundaries that are connected, but in no region.
    std::vector<const KZemObject*> mUnplaced;
};

}  // namespace zemsdk_vq_infra
