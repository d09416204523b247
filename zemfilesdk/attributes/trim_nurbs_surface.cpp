#include "zemfilesdk/attributes/trim_nurbs_surface.h"

#include <algorithm>
#include <climits>
#include <vector>

#include "zemfilesdk/attributes/boundary.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/geometry/clone_p.h"
#include "zemfilesdk/geometry/geometry_exchange_p.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemTrimNurbsSurface);

namespace {

KZemTypedProperty<bool> FindOuterFlag(const KZemObject* boundary)
{
    return boundary ? boundary->FindProperty(KZemBoundary::sOuterFlag) : KZemProperty();
}

}  // namespace

KZemTrimNurbsSurface::KZemTrimNurbsSurface(KZemSdkManager& manager, const char* name)
    : KZemGeometry(manager, name)
{
}

KZemTrimNurbsSurface::~KZemTrimNurbsSurface() = default;

KZemTrimNurbsSurface& KZemTrimNurbsSurface::operator=(const KZemTrimNurbsSurface& other)
{
    const KZemNotificationBatch changes;
    if (this == &other) return *this;
    const KZemMembershipHold hold;
    // Copy the boundaries before destroying any, since the two surfaces could share boundaries.
    const std::vector<KZemBoundary*> replaced = KZemListSources<KZemBoundary>(*this);
    CopyBoundaries(other);
    // Start at the end. If the outer boundary of a region was removed first, the next boundary would become
    // the outer one, also in surfaces that share it.
    for (auto boundary = replaced.rbegin(); boundary != replaced.rend(); ++boundary) {
        DisconnectSrcObject(*boundary);
        KZemDestroyIfUnused(**boundary);
    }
    SetNurbsSurface(other.GetNurbsSurface());
    mFlipNormals = other.mFlipNormals;
    mOpensRegion = true;
    KZemGeometry::operator=(other);
    if (KZemDocument* document = GetDocument()) SetDocumentOfParts(document);
    return *this;
}

KZemObject* KZemTrimNurbsSurface::Clone(KZemObject* container, ECloneType type) const
{
    return CloneGeometry(*this, container, type);
}

KString KZemTrimNurbsSurface::GetTypeName() const
{
    return "TrimNurbsSurface";
}

KStringList KZemTrimNurbsSurface::GetTypeFlags() const
{
    return KStringList();
}

KZemNodeAttribute::EAttributeType KZemTrimNurbsSurface::GetAttributeType() const
{
    return eTrimNurbsSurface;
}

// The NURBS surface.

void KZemTrimNurbsSurface::SetNurbsSurface(const KZemNurbsSurface* surface)
{
    DisconnectAllSrcObject(KZemNurbsSurface::ClassId);
    if (surface) ConnectSrcObject(const_cast<KZemNurbsSurface*>(surface));
}

KZemNurbsSurface* KZemTrimNurbsSurface::GetNurbsSurface()
{
    return KZemCheckedCast<KZemNurbsSurface>(GetSrcObject(KZemNurbsSurface::ClassId));
}

const KZemNurbsSurface* KZemTrimNurbsSurface::GetNurbsSurface() const
{
    return const_cast<KZemTrimNurbsSurface*>(this)->GetNurbsSurface();
}

void KZemTrimNurbsSurface::SetDocumentOfParts(KZemDocument* document)
{
    KZemNurbsSurface* surface = GetNurbsSurface();
    // If the NURBS surface has to stay in its current document, for example because another object there uses
    // it, use a copy. Otherwise, a file of the new document would contain the boundaries without the surface.
    if (surface && surface->GetDocument() != document && !TakeAlong(surface, document))
        SetNurbsSurface(surface->TypedClone(nullptr, eDeepClone));
    KZemGeometry::SetDocumentOfParts(document);
}

KZemNurbsSurface* KZemTrimNurbsSurface::RequireSurface() const
{
    KZemNurbsSurface* surface = const_cast<KZemTrimNurbsSurface*>(this)->GetNurbsSurface();
    if (!surface) mError.SetLastErrorID(eNoSurface);
    return surface;
}

// Regions.

void KZemTrimNurbsSurface::CountBoundary(KZemObject* boundary, bool isOuter)
{
    if (mRegionEnds.empty()) isOuter = true;
    if (isOuter) mRegionEnds.push_back(GetRegionStart(GetTrimRegionCount()));
    ++mRegionEnds.back();
    KZemTypedProperty<bool> flag = FindOuterFlag(boundary);
    if (flag.IsValid()) flag.Set(isOuter);
}

void KZemTrimNurbsSurface::DiscountBoundary(const KZemObject* boundary)
{
    if (IsUnplaced(boundary)) {
        mUnplaced.erase(std::find(mUnplaced.begin(), mUnplaced.end(), boundary));
        return;
    }
    int index = 0;
    for (const KZemObject* other = nullptr; other != boundary; ++index) {
        other = GetPlaced(index);
        if (!other) return;
    }
    --index;
    const auto region = std::upper_bound(mRegionEnds.begin(), mRegionEnds.end(), index);
    if (region == mRegionEnds.end()) return;
    const int start = GetRegionStart(int(region - mRegionEnds.begin()));
    for (auto end = region; end != mRegionEnds.end(); ++end) --*end;
    if (*region == start) {
        mRegionEnds.erase(region);
    } else if (index == start) {
        KZemTypedProperty<bool> next = FindOuterFlag(GetPlaced(index + 1));
        if (next.IsValid()) next.Set(true);
    }
}

bool KZemTrimNurbsSurface::IsUnplaced(const KZemObject* boundary) const
{
    return std::find(mUnplaced.begin(), mUnplaced.end(), boundary) != mUnplaced.end();
}

KZemObject* KZemTrimNurbsSurface::GetPlaced(int index) const
{
    if (mUnplaced.empty()) return GetSrcObject(KZemBoundary::ClassId, index);
    for (int i = 0; KZemObject* boundary = GetSrcObject(KZemBoundary::ClassId, i); ++i) {
        if (!IsUnplaced(boundary) && index-- == 0) return boundary;
    }
    return nullptr;
}

bool KZemTrimNurbsSurface::ConnecNotify(const KZemConnectEvent& event)
{
    KZemObject* source = event.GetDst() == GetRootProperty() && event.GetSrc().IsRoot()
                             ? event.GetSrc().GetZemObject()
                             : nullptr;
    if (source && source->Is(KZemBoundary::ClassId)) {
        if (event.GetType() == eZemDisconnectBefore) DiscountBoundary(source);
        if (event.GetType() == eZemConnectAfter) {
            // A `KZemMembershipHold` exists while objects are copied. The copied boundaries already have the
            // right flags, so add them to regions. Other boundaries belong to a region only after
            // `AddBoundary`.
            if (KZemMembershipHold::Stands()) {
                CountBoundary(source, FindOuterFlag(source).Get());
            } else {
                mUnplaced.push_back(source);
            }
        }
    }
    return KZemGeometry::ConnecNotify(event);
}

bool KZemTrimNurbsSurface::AddBoundary(KZemBoundary* boundary)
{
    const KZemNotificationBatch changes;
    KZemTypedProperty<bool> flag = FindOuterFlag(boundary);
    if (!flag.IsValid()) return false;
    if (IsConnectedSrcObject(boundary)) {
        // A boundary can belong to only one region.
        if (!IsUnplaced(boundary)) return false;
        // The regions depend on the order of the sources, so connect the boundary again to make it the last
        // source.
        DisconnectSrcObject(boundary);
    }
    const bool wasOuter = flag.Get();
    flag.Set(mOpensRegion);
    if (!ConnectSrcObject(boundary)) {
        flag.Set(wasOuter);
        return false;
    }
    if (IsUnplaced(boundary)) {
        mUnplaced.pop_back();
        CountBoundary(boundary, mOpensRegion);
    }
    mOpensRegion = false;
    return true;
}

int KZemTrimNurbsSurface::GetBoundaryCount(int region) const
{
    if (region < 0 || region >= GetTrimRegionCount()) return -1;
    return mRegionEnds[region] - GetRegionStart(region);
}

KZemBoundary* KZemTrimNurbsSurface::GetBoundary(int index, int region)
{
    if (region < 0 || region >= GetTrimRegionCount()) return nullptr;
    const int start = GetRegionStart(region);
    if (index > INT_MAX - start) return nullptr;
    return KZemCheckedCast<KZemBoundary>(GetPlaced(start + index));
}

const KZemBoundary* KZemTrimNurbsSurface::GetBoundary(int index, int region) const
{
    return const_cast<KZemTrimNurbsSurface*>(this)->GetBoundary(index, region);
}

void KZemTrimNurbsSurface::ClearBoundaries()
{
    const KZemPropertyPage::KTeardown teardown;
    for (int i = GetSrcObjectCount(KZemBoundary::ClassId) - 1; i >= 0; --i) {
        if (KZemObject* boundary = GetSrcObject(KZemBoundary::ClassId, i)) boundary->Destroy();
    }
    mRegionEnds.clear();
    mOpensRegion = true;
}

void KZemTrimNurbsSurface::CopyBoundaries(const KZemTrimNurbsSurface& other)
{
    for (int region = 0, regionCount = other.GetTrimRegionCount(); region < regionCount; ++region) {
        BeginTrimRegion();
        for (int i = 0, count = other.GetBoundaryCount(region); i < count; ++i) {
            const KZemBoundary* boundary = other.GetBoundary(i, region);
            KZemBoundary* copy = boundary ? boundary->TypedClone(nullptr, eDeepClone) : nullptr;
            if (copy && !AddBoundary(copy)) copy->Destroy();
        }
    }
}

void KZemTrimNurbsSurface::RebuildRegions()
{
    mRegionEnds.clear();
    mUnplaced.clear();
    for (int i = 0, count = GetSrcObjectCount(KZemBoundary::ClassId); i < count; ++i) {
        KZemObject* boundary = GetSrcObject(KZemBoundary::ClassId, i);
        CountBoundary(boundary, FindOuterFlag(boundary).Get());
    }
}

bool KZemTrimNurbsSurface::IsValid(int region, bool mustClose) const
{
    const KZemBoundary* outer = GetBoundary(0, region);
    if (!outer || !outer->IsCounterClockwise()) return false;
    for (int i = 0; i < GetBoundaryCount(region); ++i) {
        const KZemBoundary* boundary = GetBoundary(i, region);
        if (!boundary || !boundary->IsValid(mustClose)) return false;
    }
    return GetNurbsSurface() != nullptr;
}

bool KZemTrimNurbsSurface::IsValid(bool mustClose) const
{
    for (int region = 0; region < GetTrimRegionCount(); ++region) {
        if (!IsValid(region, mustClose)) return false;
    }
    return true;
}

// Control points.

int KZemTrimNurbsSurface::GetControlPointsCount() const
{
    const KZemNurbsSurface* surface = GetNurbsSurface();
    return surface ? surface->GetControlPointsCount() : 0;
}

KZemVector4* KZemTrimNurbsSurface::GetControlPoints() const
{
    const KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetControlPoints() : nullptr;
}

void KZemTrimNurbsSurface::SetControlPointAt(const KZemVector4& point, int index)
{
    if (KZemNurbsSurface* surface = GetNurbsSurface()) surface->SetControlPointAt(point, index);
}

void KZemTrimNurbsSurface::SetControlPointAt(const KZemVector4& point, const KZemVector4& normal, int index,
                                             bool search)
{
    if (KZemNurbsSurface* surface = GetNurbsSurface())
        surface->SetControlPointAt(point, normal, index, search);
}

// Shapes.

int KZemTrimNurbsSurface::AddShape(KZemShape* shape, const char* name)
{
    KZemNurbsSurface* surface = RequireSurface();
    const int index = surface ? surface->AddShape(shape, name) : -1;
    const KZemNode* node = GetNode();
    if (index >= 0 && node) {
        CreateShapeChannelProperties(surface->GetShapeName(index));
        for (int i = 0; i < node->GetTakeNodeCount(); ++i) AddShapeChannel(node->GetTakeNodeName(i), index);
    }
    return index;
}

void KZemTrimNurbsSurface::ClearShape()
{
    if (KZemNurbsSurface* surface = RequireSurface()) surface->ClearShape();
}

int KZemTrimNurbsSurface::GetShapeCount() const
{
    const KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetShapeCount() : 0;
}

const KZemShape* KZemTrimNurbsSurface::GetShape(int index) const
{
    const KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetShape(index) : nullptr;
}

KZemShape* KZemTrimNurbsSurface::GetShape(int index)
{
    KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetShape(index) : nullptr;
}

const char* KZemTrimNurbsSurface::GetShapeName(int index) const
{
    const KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetShapeName(index) : nullptr;
}

KFCurve* KZemTrimNurbsSurface::GetShapeChannel(int index, bool create, const char* takeName)
{
    KZemNurbsSurface* surface = RequireSurface();
    return surface ? surface->GetShapeChannel(index, create, takeName) : nullptr;
}

}  // namespace zemsdk_vq_infra
