// Converts surfaces to triangles, and replaces the geometries of nodes with triangles.

#include <algorithm>
#include <climits>
#include <cstdint>
#include <memory>
#include <new>
#include <optional>
#include <vector>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/attributes/weighted_mapping.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/geometry_converter_p.h"
#include "zemfilesdk/geometry/layer_element_kinds.h"
#include "zemfilesdk/geometry/loaded_geometry_p.h"
#include "zemfilesdk/geometry/mesh.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurb_surface_evaluator.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/geometry/patch.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kMaxOrder = 6;
constexpr int kDefaultStep = 4;
/// Limits the memory for a mesh. The control points for this many samples need 2 GiB.
constexpr uint64_t kMaxSamples = 1 << 26;

bool IsOrder(int order)
{
    return order >= 1 && order <= kMaxOrder;
}

const double* AsDoubles(const KZemVector4* points)
{
    return reinterpret_cast<const double*>(points);
}

/// Returns the number of points at which the evaluator samples the surface. Returns 0 if a direction has no
/// patch or knot span, or if there are more than `kMaxSamples` points.
int CountSamples(KZEMSurfaceEvaluator& evaluator)
{
    const uint64_t u = evaluator.GetUVertexCount(), v = evaluator.GetVVertexCount();
    const bool hasSpans = (evaluator.GetUClosed() == 1 || u > 1) && (evaluator.GetVClosed() == 1 || v > 1);
    return hasSpans && u * v <= kMaxSamples ? int(u * v) : 0;
}

/// Samples the surface, and writes the results to the existing control points and normals of `target`.
void Evaluate(KZEMSurfaceEvaluator& evaluator, KZemGeometryBase& target, KZemWeightedMapping* mapping)
{
    KZemLayerElementArrayTemplate<KZemVector4>* array = nullptr;
    KZemVector4* normals =
        target.GetNormals(&array) ? array->GetLocked(KZemLayerElementArray::eReadWriteLock) : nullptr;
    evaluator.SetOutputPoints(reinterpret_cast<double*>(target.GetControlPoints()));
    evaluator.SetOutputNormals(reinterpret_cast<double*>(normals));
    evaluator.Evaluate(mapping);
    evaluator.SetOutputPoints(nullptr);
    evaluator.SetOutputNormals(nullptr);
    if (!normals) return;
    // The evaluator doesn't normalize its normals.
    std::for_each_n(normals, target.GetControlPointsCount(), [](KZemVector4& normal) { normal.Normalize(); });
    array->Release(&normals);
}

/// Converts a NURBS or a patch to a mesh. Contains the evaluator and the arrays that the evaluator reads. The
/// surface has to exist until this object is destroyed.
class KSampler {
public:
    KSampler(const KZemGeometry* surface, int density) : mSurface(surface), mDensity(density)
    {
        if (!surface || !mContent.emplace(*surface).IsLoaded()) return;
        if (const KZemNurb* nurb = KZemCheckedCast<KZemNurb>(surface)) SetUp(*nurb);
        if (const KZemPatch* patch = KZemCheckedCast<KZemPatch>(surface)) SetUp(*patch);
        if (mEvaluator) mSampleCount = CountSamples(*mEvaluator);
    }

    bool IsUsable() const { return mSampleCount > 0; }
    KZemWeightedMapping MakeMapping() const { return {mSurface->GetControlPointsCount(), mSampleCount}; }

    /// Creates a mesh of triangles without the skin and the shapes of the surface.
    KZemMesh* MakeMesh(KZemGeometryConverter& converter, KZemWeightedMapping* mapping) const
    {
        KZemMesh* mesh = converter.CreateMeshFromParametricSurface(mSurface);
        if (!mesh) return nullptr;
        mesh->InitControlPoints(mSampleCount);
        mesh->InitNormals();
        converter.InitializeWeightInControlPoints(mesh);
        converter.InitializeWeightInNormals(mesh);
        Evaluate(*mEvaluator, *mesh, mapping);
        converter.TriangulateContinuousSurface(mesh, mEvaluator.get(), mEvaluator->GetUVertexCount(),
                                               mEvaluator->GetVVertexCount(), false);
        return mesh;
    }

    /// Creates a mesh of triangles with the skin and the shapes of the surface. Returns null if the surface
    /// is invalid.
    KZemMesh* MakeDeformedMesh(KZemGeometryConverter& converter) const
    {
        if (!IsUsable()) return nullptr;
        // The mapping is many times larger than the mesh, so create it only if there is a skin that needs it.
        std::optional<KZemWeightedMapping> mapping;
        if (mSurface->GetDeformerCount(KZemDeformer::eSkin) > 0) mapping = MakeMapping();
        KZemMesh* mesh = MakeMesh(converter, mapping ? &*mapping : nullptr);
        converter.ConvertShapes(mSurface, mesh, mEvaluator.get(), mUCount, mVCount);
        if (mapping) converter.ConvertClusters(mSurface, mesh, &*mapping);
        return mesh;
    }

private:
    static bool IsClosed(KZemNurb::ENurbType form)
    {
        return form == KZemNurb::ePeriodic || form == KZemNurb::eClosed;
    }

    bool IsValid(KZemNurb::ENurbType form, int count, int order, int knotCount) const
    {
        return IsOrder(order) && count >= (IsClosed(form) ? 1 : order) && knotCount >= 0 &&
               knotCount <= int64_t(mSurface->GetControlPointsCount()) + order + (form == KZemNurb::eOpen);
    }

    /// Returns the knots that the evaluator needs for one direction, U or V. If the form is `eClosed`, the
    /// surface can store fewer knots than that. The function adds the missing knots by repeating the earlier
    /// knot spans.
    static std::vector<double> ListKnots(KZemNurb::ENurbType form, size_t count, size_t order,
                                         const double* stored, int storedCount)
    {
        std::vector<double> knots(stored, stored + storedCount);
        for (size_t i = knots.size(); IsClosed(form) && i < count + 2 * order - 1; ++i)
            knots.push_back(knots[i - 1] + knots[i - count] - knots[i - count - 1]);
        return knots;
    }

    void SetUp(const KZemNurb& nurb)
    {
        const KZemNurb::ENurbType uForm = nurb.GetNurbUType(), vForm = nurb.GetNurbVType();
        const int uOrder = nurb.GetUOrder(), vOrder = nurb.GetVOrder();
        if (!HasGrid(nurb) || !IsValid(uForm, nurb.GetUCount(), uOrder, nurb.GetUKnotCount()) ||
            !IsValid(vForm, nurb.GetVCount(), vOrder, nurb.GetVKnotCount())) {
            return;
        }
        Adopt(KZEMNURBSurfaceEvaluatorCreate(uOrder, vOrder), nurb, IsClosed(uForm), IsClosed(vForm));

        mUKnots = ListKnots(uForm, mUCount, uOrder, nurb.GetUKnotVector(), nurb.GetUKnotCount());
        mVKnots = ListKnots(vForm, mVCount, vOrder, nurb.GetVKnotVector(), nurb.GetVKnotCount());
        mWeights.resize(nurb.GetControlPointsCount());
        std::transform(nurb.GetControlPoints(), nurb.GetControlPoints() + mWeights.size(), mWeights.begin(),
                       [](const KZemVector4& point) { return point.w > 0 ? point.w : 1; });
        mEvaluator->SetArray(KZEMNURBSurfaceEvaluator::eUKnots, mUKnots.data());
        mEvaluator->SetArray(KZEMNURBSurfaceEvaluator::eVKnots, mVKnots.data());
        mEvaluator->SetArray(KZEMNURBSurfaceEvaluator::eWeights, mWeights.data());
    }

    void SetUp(const KZemPatch& patch)
    {
        if (!HasGrid(patch)) return;
        Adopt(ZEMCreateGeneralUniformSurface(patch.GetPatchUType(), patch.GetPatchVType()), patch,
              patch.GetUClosed(), patch.GetVClosed());
    }

    template <class Surface>
    static bool HasGrid(const Surface& surface)
    {
        const int64_t count = int64_t(surface.GetUCount()) * surface.GetVCount();
        return count > 0 && count <= surface.GetControlPointsCount();
    }

    template <class Surface>
    void Adopt(KZEMSurfaceEvaluator* evaluator, const Surface& surface, bool isUClosed, bool isVClosed)
    {
        if (!evaluator) throw std::bad_alloc();
        mEvaluator.reset(evaluator);
        const auto multiply = [this](int step) {
            return unsigned(std::min<int64_t>(int64_t(step < 1 ? kDefaultStep : step) * mDensity, UINT_MAX));
        };
        mUCount = surface.GetUCount();
        mVCount = surface.GetVCount();
        evaluator->SetUClosed(isUClosed);
        evaluator->SetVClosed(isVClosed);
        evaluator->SetUStep(multiply(surface.GetUStep()));
        evaluator->SetVStep(multiply(surface.GetVStep()));
        evaluator->SetControlPoints(AsDoubles(surface.GetControlPoints()), mUCount, mVCount);
    }

    const KZemGeometry* mSurface;
    std::optional<KZemLoadedGeometry> mContent;
    int mDensity;
    int mUCount = 0;
    int mVCount = 0;
    int mSampleCount = 0;
    std::vector<double> mUKnots;
    std::vector<double> mVKnots;
    std::vector<double> mWeights;
    std::unique_ptr<KZEMSurfaceEvaluator> mEvaluator;
};

KZemLayerElementUV& FindOrCreateUVs(KZemMesh& mesh)
{
    KZemLayer* layer = mesh.GetLayer(0, KZemLayerElement::eUV);
    if (layer && layer->GetUVs()) return *layer->GetUVs();
    layer = mesh.GetOrCreateLayer(0);
    KZemLayerElementUV* uvs = layer ? KZemLayerElementUV::Create(&mesh, "") : nullptr;
    if (!uvs) throw std::bad_alloc();
    layer->SetUVs(uvs);
    return *uvs;
}

}  // namespace

// Steps of the conversion.

KZemMesh* KZemGeometryConverter::CreateMeshFromParametricSurface(const KZemGeometry* surface)
{
    KZemMesh* mesh = surface ? KZemMesh::Create(mManager, "") : nullptr;
    if (!mesh) return nullptr;
    mesh->CopyLayers(surface);
    mesh->CopyPivot(surface);
    return mesh;
}

void KZemGeometryConverter::InitializeWeightInControlPoints(KZemGeometryBase* geometry)
{
    if (!geometry) return;
    std::for_each_n(geometry->GetControlPoints(), geometry->GetControlPointsCount(),
                    [](KZemVector4& point) { point.w = 1; });
}

void KZemGeometryConverter::InitializeWeightInNormals(KZemLayerContainer* container)
{
    KZemLayer* layer = container ? container->GetLayer(0, KZemLayerElement::eNormal) : nullptr;
    if (!layer) return;
    KZemLayerElementArrayTemplate<KZemVector4>& array = layer->GetNormals()->GetDirectArray();
    const int count = array.GetCount();
    if (KZemVector4* normals = array.GetLocked(KZemLayerElementArray::eReadWriteLock)) {
        std::for_each_n(normals, count, [](KZemVector4& normal) { normal.w = 1; });
        array.Release(&normals);
    }
}

void KZemGeometryConverter::TriangulateContinuousSurface(KZemMesh* mesh, KZEMSurfaceEvaluator* evaluator,
                                                         unsigned int uCount, unsigned int vCount,
                                                         bool reverse)
{
    // The two triangles of a quad, as indices of its corners. Corners 0 and 1 of the quad are in one row of
    // the grid, and corners 2 and 3 in the next row. The second pair of triangles is for `reverse`, and has
    // the opposite winding.
    constexpr int kTriangles[2][2][3] = {{{0, 2, 1}, {1, 2, 3}}, {{0, 1, 2}, {1, 3, 2}}};
    // The order in which the UVs of a quad are stored. The second order is for the last column of a surface
    // that is closed in U. Each order is its own inverse, so `order[corner]` is also the position of a
    // corner's UV among the four.
    constexpr int kUVOrders[2][4] = {{0, 1, 2, 3}, {0, 3, 2, 1}};

    const uint64_t sampleCount = uint64_t(uCount) * vCount;
    if (!mesh || !evaluator || sampleCount > kMaxSamples) return;
    KZemLayerElementUV& uvs = FindOrCreateUVs(*mesh);
    uvs.SetMappingMode(KZemLayerElement::eByPolygonVertex);
    uvs.SetReferenceMode(KZemLayerElement::eIndexToDirect);
    if (sampleCount == 0) return;
    KZemLayerElementArrayTemplate<KZemVector2>& values = uvs.GetDirectArray();
    KZemLayerElementArrayTemplate<int>& indices = uvs.GetIndexArray();
    indices.SetCount(mesh->GetPolygonVertexCount());

    const int width = int(uCount), height = int(vCount);
    const int columns = width - (evaluator->GetUClosed() != 1);
    const int rows = height - (evaluator->GetVClosed() != 1);
    for (int j = 0; j < rows; ++j) {
        for (int i = 0; i < columns; ++i) {
            const auto& order = kUVOrders[i == width - 1];
            const int firstUV = values.GetCount();
            for (const int corner : order)
                values.Add(KZemVector2(double(i + corner % 2) / columns, double(j + corner / 2) / rows));
            for (const auto& triangle : kTriangles[reverse]) {
                mesh->BeginPolygon();
                for (const int corner : triangle) {
                    mesh->AddPolygon((j + corner / 2) % height * width + (i + corner % 2) % width);
                    indices.Add(firstUV + order[corner]);
                }
                mesh->EndPolygon();
            }
        }
    }
}

void KZemGeometryConverter::ConvertShapes(const KZemGeometry* source, KZemGeometry* destination,
                                          KZEMSurfaceEvaluator* evaluator, int uCount, int vCount)
{
    if (!source || !destination || !evaluator || uCount < 1 || vCount < 1 ||
        int64_t(uCount) * vCount > source->GetControlPointsCount()) {
        return;
    }
    const auto giveOwnPoints = [&] {
        evaluator->SetControlPoints(AsDoubles(source->GetControlPoints()), uCount, vCount);
    };
    giveOwnPoints();
    const int count = CountSamples(*evaluator);
    if (count == 0) return;
    KZemCloneMissingShapes(*this, *source, *destination, count,
                           [&](const KZemShape&, const std::vector<KZemVector4>& points, KZemShape& shape) {
                               evaluator->SetControlPoints(AsDoubles(points.data()), uCount, vCount);
                               Evaluate(*evaluator, shape, nullptr);
                           });
    giveOwnPoints();
}

// Conversion of whole surfaces.

KZemMesh* KZemGeometryConverter::TriangulateNurb(const KZemNurb* nurb)
{
    return KSampler(nurb, 1).MakeDeformedMesh(*this);
}

KZemMesh* KZemGeometryConverter::TriangulatePatch(const KZemPatch* patch)
{
    return KSampler(patch, 1).MakeDeformedMesh(*this);
}

KZemMesh* KZemTriangulateSurface(KZemGeometryConverter& converter, KZemNurbsSurface& surface)
{
    // Check the orders first. Otherwise, a wrong order could make the conversion allocate memory for billions
    // of knots.
    if (!IsOrder(surface.GetUOrder()) || !IsOrder(surface.GetVOrder())) return nullptr;
    const KZemTemporary<KZemNurb> nurb(converter.ConvertNurbsSurfaceToNurb(&surface));
    return converter.TriangulateNurb(nurb.get());
}

bool KZemGeometryConverter::AddTriangulatedMeshGeometry(KZemNode* node, int step)
{
    if (!node || step < 1) return false;
    KZemGeometry* surface = node->GetGeometry();
    const KSampler sampler(surface, step);
    if (!sampler.IsUsable()) return false;
    auto mapping = std::make_unique<KZemWeightedMapping>(sampler.MakeMapping());
    KZemMesh* mesh = sampler.MakeMesh(*this, mapping.get());
    if (!mesh) return false;
    // For a `KZemNurb`, the weights in the mapping have been multiplied by the weights of the control points.
    // Normalize them, since they would otherwise scale the shapes.
    if (surface->GetAttributeType() == KZemNodeAttribute::eNurb) KZemNormalizeDestinations(*mapping);

    if (!AddAlternateGeometry(node, surface, mesh, mapping.get(), false)) return false;
    // A `KZemGeometryWeightedMap` owns the mapping now.
    mapping.release();
    return ConvertGeometryAnimation(node, surface, mesh);
}

bool KZemGeometryConverter::TriangulateInPlace(KZemNode* node)
{
    KZemGeometry* geometry = node ? node->GetGeometry() : nullptr;
    if (const KZemMesh* mesh = KZemCheckedCast<KZemMesh>(geometry))
        return KZemReplaceGeometry(*this, node, TriangulateMesh(mesh), KZemWeightCurves::eAnimated);
    KZemNurbsSurface* surface = KZemCheckedCast<KZemNurbsSurface>(geometry);
    if (!surface) {
        KZemMesh* mesh = KSampler(geometry, 1).MakeDeformedMesh(*this);
        return KZemReplaceGeometry(*this, node, mesh, KZemWeightCurves::eAnimated);
    }
    // Don't convert the surface of the node in place: the node has to keep it if the triangulation fails.
    return KZemReplaceGeometry(*this, node, KZemTriangulateSurface(*this, *surface), KZemWeightCurves::eAll);
}

}  // namespace zemsdk_vq_infra
