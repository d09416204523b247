#pragma once

#include <vector>

#include "zemfilesdk/export.h"
#include "zemfilesdk/geometry/geometry.h"

namespace zemsdk_vq_infra {

class KZemBoundary;
class KZemNurbsSurface;

/// A trimmed NURBS surface, of which only some regions are visible. Each region consists of an outer
/// boundary, which must be counter-clockwise, and the boundaries of its holes. A boundary is a closed loop of
/// curves in the parameter space of the surface.
///
/// The NURBS surface and the boundaries are sources of this object. They aren't destroyed with it, but
/// `ClearBoundaries` destroys the boundaries.
class ZEMSDK_API KZemTrimNurbsSurface : public KZemGeometry {
    KZEM_DECLARE_OBJECT(KZemTrimNurbsSurface);

public:
    /// Replaces the boundaries with copies of those of `other`. Destroys the replaced boundaries that no
    /// other geometry and no node uses.
    ///
    /// Uses the NURBS surface of `other`, or a copy if that surface belongs to a different document than this
    /// object.
    KZemTrimNurbsSurface& operator=(const KZemTrimNurbsSurface& other);
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

    KString GetTypeName() const override;
    KStringList GetTypeFlags() const override;
    EAttributeType GetAttributeType() const override;

    /// Replaces the current NURBS surface. Null only disconnects it.
    void SetNurbsSurface(const KZemNurbsSurface* surface);
    KZemNurbsSurface* GetNurbsSurface();
    const KZemNurbsSurface* GetNurbsSurface() const;

    void SetFlipNormals(bool flip) { mFlipNormals = flip; }
    bool GetFlipNormals() const { return mFlipNormals; }

    // Regions. After `BeginTrimRegion` or `EndTrimRegion`, the next boundary starts a new region.

    void BeginTrimRegion() { mOpensRegion = true; }
    void EndTrimRegion() { mOpensRegion = true; }
    /// Adds a boundary to the current region, or as the outer boundary of a new region. Sets the
    /// property "OuterBoundary" of the boundary accordingly.
    ///
    /// Boundaries that are already connected to this object, such as those that were created in it, don't
    /// belong to a region until you add them. Returns false and changes nothing if the boundary already
    /// belongs to a region of this object, or can't be connected.
    bool AddBoundary(KZemBoundary* boundary);
    int GetTrimRegionCount() const { return int(mRegionEnds.size()); }
    /// Returns the number of boundaries in a region, or -1 if there is no such region.
    int GetBoundaryCount(int region = 0) const;
    /// Returns a boundary by its index in the region, or null if there is none. The index isn't limited to
    /// this region: larger values return boundaries of the next regions.
    KZemBoundary* GetBoundary(int index, int region = 0);
    const KZemBoundary* GetBoundary(int index, int region = 0) const;
    /// Destroys the boundaries and removes all regions.
    void ClearBoundaries();
    /// Adds the regions of `other`, with deep clones of their boundaries.
    void CopyBoundaries(const KZemTrimNurbsSurface& other);
    /// Determines the regions from the property "OuterBoundary" of the connected boundaries. Call this
    /// function if you have set these properties yourself after connecting the boundaries. The first boundary
    /// always starts a region.
    void RebuildRegions();

    /// Whether the region is valid: there is a NURBS surface, the outer boundary is counter-clockwise, and
    /// `KZemBoundary::IsValid` returns true for all boundaries of the region.
    bool IsValid(int region, bool mustClose = true) const;
    /// Whether all regions are valid. Returns true if there are no regions.
    bool IsValid(bool mustClose = true) const;

    // Control points and shapes. These functions access the NURBS surface. If there is none, they record the
    // error `eNoSurface`, except for `GetControlPointsCount` and `SetControlPointAt`.

    int GetControlPointsCount() const override;
    KZemVector4* GetControlPoints() const override;
    void SetControlPointAt(const KZemVector4& point, int index) override;
    void SetControlPointAt(const KZemVector4& point, const KZemVector4& normal, int index,
                           bool search = false) override;

    /// Adds a shape to the NURBS surface. If this object is attached to a node, also creates a property and
    /// channels for the weight of the shape.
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
    /// Returns the NURBS surface. If there is none, records the error `eNoSurface` and returns null.
    KZemNurbsSurface* RequireSurface() const;
    /// Adds a boundary to the last region, or to a new one if `isOuter` is true or there is no region yet.
    /// Sets the property "OuterBoundary" accordingly.
    void CountBoundary(KZemObject* boundary, bool isOuter);
    /// Removes a boundary from its region before it is disconnected. The other boundaries stay in their
    /// regions.
    void DiscountBoundary(const KZemObject* boundary);
    bool IsUnplaced(const KZemObject* boundary) const;
    /// Returns a boundary by its index among the boundaries of all regions, or null if there is none.
    KZemObject* GetPlaced(int index) const;
    int GetRegionStart(int region) const { return region > 0 ? mRegionEnds[region - 1] : 0; }

    bool mFlipNormals = false;
    /// For each region, the number of boundaries in this region and all previous ones.
    std::vector<int> mRegionEnds;
    bool mOpensRegion = true;
    /// Boundaries that are connected, but don't belong to a region yet.
    std::vector<const KZemObject*> mUnplaced;
};

}  // namespace zemsdk_vq_infra
