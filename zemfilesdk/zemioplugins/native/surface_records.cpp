/*
 * Writes NURBS surfaces and curves, patches, trimmed surfaces, boundaries and subdivision surfaces
 * as records of a file, and reads most of them back. `WriteSurface` picks the writer by the class
 * of the attribute. Surfaces with pending flips are written from a temporary flipped copy, so the
 * file holds flipped data and the readers clear the flip flags. The readers first take orders,
 * forms and dimensions, then create the control points, and only then read knots, because the
 * expected number of knots comes from the object. A `KChecks` object collects failures along the
 * way, and its final state becomes the result of the reader.
 */
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/surface_records_p.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <vector>

#include "zemfilesdk/attributes/boundary.h"
#include "zemfilesdk/attributes/subdiv.h"
#include "zemfilesdk/attributes/trim_nurbs_surface.h"
#include "zemfilesdk/core/new_objects.h"
#include "zemfilesdk/geometry/geometry_converter.h"
#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/geometry/nurbs_curve.h"
#include "zemfilesdk/geometry/nurbs_surface.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/zemioplugins/native/layer_records_p.h"
#include "zemfilesdk/zemioplugins/native/mesh_records_p.h"
#include "zemfilesdk/zemioplugins/native/node_records_p.h"
#include "zemfilesdk/zemioplugins/native/on_exit_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/shape_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

// The version that `WriteNurb` writes. It has to stay above `kLastNurbVersionWithoutClosedForm`,
// or `ReadNurbGrid` would treat newly written files as old ones.
constexpr int kNurbVersion = 200;
/// The version of all records in this file, except for those of `KZemNurb`.
constexpr int kVersion = 100;
// Up to this version, the word "Closed" can be read as periodic, if the form asks for it. See
// `ReadNurbGrid`.
constexpr int kLastNurbVersionWithoutClosedForm = 100;

/// The maximum number of control points for a surface if the file doesn't contain all of them. Without this
/// limit, a tiny file could use up the memory.
constexpr int64_t kMaxUnlistedPoints = 1000000;
// The highest order accepted for surfaces and curves. The lower limits differ: 0 for surfaces and
// `kUnsetCurveOrder` for curves.
constexpr int kMaxOrder = 64;
constexpr int kUnsetCurveOrder = -1;
// Weights must be greater than this, so 0.00001 itself is refused and 0.00002 is accepted. Zero
// and negative weights are refused too.
constexpr double kMaxRefusedWeight = 0.00001;

// `WriteSubdiv` stores neither a scheme nor a pattern, so `ReadSubdiv` passes these fixed values
// for every subdivision surface.
constexpr auto kSubdivScheme = KZemSubdiv::SubdivScheme(0);
constexpr auto kSubdivPattern = KZemSubdiv::TessPattern(3);

/// The words for the patch types, in the order of `KZemPatch::EPatchType`.
constexpr const char* kPatchTypes[] = {"Bezier", "BezierQuadric", "Cardinal", "BSpline", "Linear"};

// An error that `KChecks` reports twice: with `mId` in the error of the file, and with the same
// text in the error of the reader.
struct KFailure {
    KZem::EError mId;
    const char* mText;
};

// clang-format off
constexpr KFailure kWrongSurfaceForm    = {KZem::eInvalidData, "Type of nurb unknown (invalid data)."};
constexpr KFailure kWrongCurveForm      = {KZem::eInvalidData, "Type of nurbs curve unknown (invalid data)."};
constexpr KFailure kWrongOrder          = {KZem::eInvalidData, "Order out of range (invalid data)."};
constexpr KFailure kWrongWeight         = {KZem::eInvalidData, "Weight of control point must be greater than 0 (invalid data)."};
constexpr KFailure kWrongPointCount     = {KZem::eCountError,  "Control point definition error (wrong number of data)."};
constexpr KFailure kWrongUMultiplicities = {KZem::eCountError, "Multiplicity U definition error (wrong number of data)."};
constexpr KFailure kWrongVMultiplicities = {KZem::eCountError, "Multiplicity V definition error (wrong number of data)."};
constexpr KFailure kWrongUKnots         = {KZem::eCountError,  "U knot vector definition error (wrong number of data)."};
constexpr KFailure kWrongVKnots         = {KZem::eCountError,  "V knot vector definition error (wrong number of data)."};
constexpr KFailure kWrongCurveKnots     = {KZem::eInvalidData, "Knot vector definition error (wrong number of data)."};
// clang-format on

template <class Surface>
constexpr bool kIsNurb = std::is_same_v<Surface, KZemNurb>;

// The writer and the reader both take the name from here, so the two surface classes can share
// their code and still use different record names.
template <class Surface>
constexpr const char* kOrderRecord = kIsNurb<Surface> ? "NurbOrder" : "NurbsSurfaceOrder";

// Any form other than periodic and closed is written as "Open". `ReadFormWord` compares with the
// words returned here, so changing one also changes what can be read.
template <class EForm>
const char* GetFormWord(EForm form)
{
    return form == EForm::ePeriodic ? "Periodic" : form == EForm::eClosed ? "Closed" : "Open";
}

// Writing.

void WriteIntegers(KZem& file, const char* name, std::initializer_list<int> values)
{
    const KWriteRecord record(file, name);
    for (const int value : values) file.FieldWriteI(value);
}

// Passes the pivot on, because the points in the file must already be transformed by it. With
// weights a point takes four numbers, without them three. The readers rely on this: only patches
// are written without weights.
void WritePoints(KZem& file, const KZemGeometry& geometry, bool withWeight, RecordWriteForm& form)
{
    KZemXMatrix pivot;
    WriteControlPoints(file, "Points", geometry.GetControlPointsCount(), geometry.GetControlPoints(),
                       geometry.GetPivot(pivot), withWeight, form);
}

template <class Surface>
void WriteDisplay(KZem& file, const Surface& surface)
{
    WriteIntegers(file, "SurfaceDisplay", {surface.GetSurfaceMode(), surface.GetUStep(), surface.GetVStep()});
}

// The steps repeat the last two numbers of "SurfaceDisplay". `ReadDisplay` reads both records, and
// "Step" wins if they differ.
template <class Surface>
void WriteDimensions(KZem& file, const Surface& surface)
{
    WriteIntegers(file, "Dimensions", {surface.GetUCount(), surface.GetVCount()});
    WriteIntegers(file, "Step", {surface.GetUStep(), surface.GetVStep()});
}

/// Writes the records that `KZemNurb` and `KZemNurbsSurface` have in common, except for the knots.
template <class Surface>
void WriteGrid(KZem& file, const Surface& surface, RecordWriteForm& form)
{
    WriteDisplay(file, surface);
    WriteIntegers(file, kOrderRecord<Surface>, {surface.GetUOrder(), surface.GetVOrder()});
    WriteDimensions(file, surface);
    {
        const KWriteRecord record(file, "Form");
        file.FieldWriteC(GetFormWord(surface.GetNurbUType()));
        file.FieldWriteC(GetFormWord(surface.GetNurbVType()));
    }
    WritePoints(file, surface, true, form);
}

// Kept apart from `WriteGrid` because `WriteNurbGrid` puts the multiplicities between the points
// and the knots.
template <class Surface>
void WriteKnots(KZem& file, const Surface& surface, RecordWriteForm& form)
{
    WriteNumberRecord(file, form, "KnotVectorU", surface.GetUKnotVector(), surface.GetUKnotCount());
    WriteNumberRecord(file, form, "KnotVectorV", surface.GetVKnotVector(), surface.GetVKnotCount());
}

/// Calls `write` with the surface, or with a flipped copy if one of the surface's flip flags is set.
template <class Surface, class Write>
void WithFlips(Surface& surface, Surface* (KZemGeometryConverter::*flip)(Surface*, bool, bool),
               RecordWriteForm& form, const Write& write)
{
    // An empty surface writes nothing at all, not even a version, because `write` isn't called.
    if (surface.GetControlPointsCount() == 0) return;
    if (!surface.GetApplyFlip()) return write(surface);

    // The lambda ends the lifetime of `made` and `converter` as soon as the conversion is done,
    // before the copy is written or destroyed.
    const auto makeFlipped = [&] {
        const KZemNewObjects made(form.GetManager());
        KZemGeometryConverter converter(&form.GetManager());
        return (converter.*flip)(&surface, surface.GetApplyFlipUV(), surface.GetApplyFlipLinks());
    };
    Surface* copy = makeFlipped();
    // The copy is null if the control points or layers of the surface or its shapes can't be loaded.
    if (!copy) return ReportMissingContent(surface, form);
    // Runs on every way out of the function from here on. The shapes and curves are reached
    // through the copy, so they have to go before the copy itself.
    const KOnExit destroy([copy] {
        DestroyShapes(*copy);
        DestroyCopiedCurves(*copy);
        copy->Destroy();
    });
    // The layers of the copy contain indices of the node's materials and textures, so the copy needs the same
    // node.
    if (KZemNode* node = form.GetIndexedNode(surface)) copy->SetNode(*node);
    write(*copy);
}

// Moves indices from a grid with U running fastest to one with V running fastest. With u = 3 and v
// = 2, index 4 is column 1 of row 1 and becomes 1 * 2 + 1 = 3. Negative indices and those past the
// grid stay as they are: 6 / 3 = 2 is not less than v. Comparing the quotient avoids the product u
// * v, which could overflow.
template <class Surface>
void TransposeIndices(const Surface* surface, std::vector<int>& indices)
{
    if (!surface || !surface->GetApplyFlipLinks()) return;
    const int u = surface->GetUCount(), v = surface->GetVCount();
    for (int& index : indices) {
        if (index >= 0 && u > 0 && index / u < v) index = index % u * v + index / u;
    }
}

/// Whether the curve lies on a surface that is written with U and V exchanged. The x and y coordinates of the
/// curve are then exchanged too, because they are U and V of the surface.
bool LiesOnFlippedSurface(const KZemNurbsCurve& curve)
{
    // Only 2D curves have coordinates in U and V. A 3D curve, or one without a node, counts as not
    // lying on a flipped surface.
    const KZemNode* node = curve.GetDimension() == KZemNurbsCurve::e2D ? curve.GetNode() : nullptr;
    if (!node) return false;
    const auto* surface = KZemCheckedCast<KZemNurbsSurface>(node->GetDstObject(KZemNurbsSurface::ClassId, 0));
    return surface && surface->GetApplyFlipUV();
}

// On a flipped surface, the pivot is applied here, before x and y are exchanged, and
// `WriteControlPoints` gets a default matrix so that the pivot doesn't act twice. If the
// transformed point is (2, 5, 0), the file gets (5, 2, 0) with the original weight. The exchange
// happens in a vector, so the curve itself doesn't change.
void WriteCurvePoints(KZem& file, const KZemNurbsCurve& curve, RecordWriteForm& form)
{
    if (!LiesOnFlippedSurface(curve)) return WritePoints(file, curve, true, form);
    KZemXMatrix pivot;
    curve.GetPivot(pivot);
    std::vector<KZemVector4> points(curve.GetControlPoints(),
                                    curve.GetControlPoints() + curve.GetControlPointsCount());
    for (KZemVector4& point : points) {
        const KZemVector4 moved = pivot.MultT(point);
        point = KZemVector4(moved.y, moved.x, moved.z, point.w);
    }
    WriteControlPoints(file, "Points", int(points.size()), points.data(), KZemXMatrix(), true, form);
}

// Reading.

/// Checks the data of an object that is being read, and reports errors.
class KChecks {
public:
    KChecks(KZem& file, RecordReadForm& form) : mFile(file), mReaderError(form.GetError()) {}

    // Whether every requirement so far was met. One failure is final, as later successes don't
    // reset the flag.
    bool HavePassed() const { return mHavePassed; }

    // Returns `isMet`, so that callers can stop or skip a step in the same expression. The
    // reader's error is set on each failure, even if the file keeps its earlier error.
    bool Require(bool isMet, const KFailure& failure)
    {
        if (isMet) return true;
        mHavePassed = false;
        // A damaged array is read as an empty one, so its length is wrong too. Keep the error about the
        // damage in this case, because a wrong length alone doesn't make the import fail.
        const KZem::EError previous = mFile.GetLastErrorID();
        if (previous != KZem::eFileCorrupted && previous != KZem::eReadError) {
            mFile.GetError().SetLastError(failure.mId, failure.mText);
        }
        mReaderError.SetLastError(KZemReader::eFileEngineError, failure.mText);
        return false;
    }

private:
    KZem& mFile;
    KError& mReaderError;
    bool mHavePassed = true;
};

struct KPair {
    int mU;
    int mV;
};

KPair ReadPair(KZem& file)
{
    // The braces matter: they guarantee evaluation from left to right, so the first number in the
    // file becomes `mU`. Arguments of an ordinary function call have no such order.
    return {file.FieldReadI(), file.FieldReadI()};
}

// Checks for a remaining field first, so that a record with too few words doesn't cause a read
// past its end.
const char* ReadWord(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadC() : "";
}

// Ignores case, so "closed" is accepted like "Closed". Returns nothing for an unknown word and
// leaves it to the caller to report this.
template <class EForm>
std::optional<EForm> ReadFormWord(KZem& file)
{
    const char* word = ReadWord(file);
    for (const EForm form : {EForm::ePeriodic, EForm::eClosed, EForm::eOpen}) {
        if (KCompareNoCase(word, GetFormWord(form)) == 0) return form;
    }
    return std::nullopt;
}

// "Step" is read last and therefore overrides the steps in "SurfaceDisplay". If a record is
// missing, its values in the surface stay unchanged, which matters for clones.
template <class Surface>
void ReadDisplay(KZem& file, Surface& surface)
{
    const auto readSteps = [&] {
        const KPair steps = ReadPair(file);
        surface.SetStep(steps.mU, steps.mV);
    };
    if (const KReadRecord record{file, "SurfaceDisplay"}) {
        surface.SetSurfaceMode(KZemGeometry::ESurfaceMode(file.FieldReadI()));
        readSteps();
    }
    if (const KReadRecord record{file, "Step"}) readSteps();
}

std::optional<KPair> ReadDimensions(KZem& file)
{
    const KReadRecord record(file, "Dimensions");
    return record ? std::optional(ReadPair(file)) : std::nullopt;
}

/// Whether a surface with these dimensions is small enough to be created. Without this check, a tiny file
/// that specifies huge dimensions could use up the memory. `listedPoints` is the number of control points
/// that the file actually contains. Surfaces that don't have more points than this are always accepted.
///
/// A dimension of 0 counts as 1. The surface then has no points, but the knots of the other dimension still
/// need memory.
bool IsAffordable(const KPair& dimensions, int listedPoints)
{
    // The product needs 64 bits: 100000 by 100000 would overflow an `int`. A surface of 1000 by
    // 1000 passes without any listed points, while 2000 by 1000 needs 2000000 of them. Dimensions
    // of 0 by 2000000 are refused although there would be no points.
    const int64_t claimed = int64_t(std::max(dimensions.mU, 1)) * std::max(dimensions.mV, 1);
    return claimed <= std::max<int64_t>(kMaxUnlistedPoints, listedPoints);
}

/// Resets the pivot that a reference clone has copied from its original. The points in the file have already
/// been transformed by the pivot.
void ResetPivot(KZemGeometry& geometry)
{
    if (KZemXMatrix pivot; geometry.GetPivot(pivot) != KZemXMatrix()) geometry.SetPivot(KZemXMatrix());
}

/// Copies the control points in `numbers` to the geometry, which must have enough of them. Each point
/// consists of three coordinates and a weight.
void SetWeightedPoints(const KNumbers<double>& numbers, KZemGeometry& geometry, KChecks& checks)
{
    KZemVector4* points = geometry.GetControlPoints();
    // Collects the result for all points, so that bad weights cause a single error. The points are
    // copied even if a weight is refused.
    bool areWeightsSound = true;
    for (int i = 0; i < numbers.mCount / 4; ++i) {
        std::copy_n(&numbers[4 * i], 4, &points[i][0]);
        areWeightsSound = areWeightsSound && points[i].w > kMaxRefusedWeight;
    }
    checks.Require(areWeightsSound, kWrongWeight);
    ResetPivot(geometry);
}

/// Reads a record with the knots or multiplicities of a geometry. Returns false if the record has the wrong
/// number of values, and true if there is no such record. `getVector` allocates memory, so it is called only
/// if the number is correct.
template <class Geometry, class T>
bool ReadVector(KZem& file, const char* name, Geometry& geometry, int count,
                T* (Geometry::*getVector)() const, bool acceptsSurplus = false)
{
    const KReadRecord record(file, name);
    // A missing record isn't an error. The geometry then keeps the values it has.
    if (!record) return true;
    const KNumbers<T> numbers = ReadNumbers<T>(file);
    // If 8 values are expected and the record has 10, this fails unless a surplus is accepted, in
    // which case the first 8 are used. Too few values fail in both cases.
    if (acceptsSurplus ? numbers.mCount < count : numbers.mCount != count) return false;
    if (count > 0) std::copy_n(numbers.begin(), count, (geometry.*getVector)());
    return true;
}

/// Reads the orders, forms, dimensions and control points of a surface. Returns false if the orders or the
/// dimensions are invalid.
template <class Surface>
bool ReadNurbsGrid(KZem& file, Surface& surface, bool isClosedPeriodic, KChecks& checks)
{
    if (const KReadRecord record{file, kOrderRecord<Surface>}) {
        const auto [u, v] = ReadPair(file);
        // Stops before any memory is allocated for the surface, because the caller must not read
        // knots for an order that was refused.
        if (!checks.Require(std::min(u, v) >= 0 && std::max(u, v) <= kMaxOrder, kWrongOrder)) return false;
        surface.SetOrder(u, v);
    }

    using EForm = typename Surface::ENurbType;
    // Both directions are periodic if there is no record "Form".
    EForm forms[] = {EForm::ePeriodic, EForm::ePeriodic};
    if (const KReadRecord record{file, "Form"}) {
        for (EForm& form : forms) {
            const std::optional<EForm> read = ReadFormWord<EForm>(file);
            // An unknown word is reported, but the loop goes on, so the second word is still
            // checked and the direction stays periodic.
            if (!checks.Require(read.has_value(), kWrongSurfaceForm)) continue;
            // For old files, "Closed" leaves the default in place, which makes the direction
            // periodic.
            if (*read != EForm::eClosed || !isClosedPeriodic) form = *read;
        }
    }

    const std::optional<KPair> dimensions = ReadDimensions(file);
    // The points are read before the surface is created, because `IsAffordable` needs to know how
    // many the file really contains.
    const KReadRecord pointsRecord(file, "Points");
    const KNumbers<double> numbers = pointsRecord ? ReadNumbers<double>(file) : KNumbers<double>();
    if (dimensions) {
        if (!checks.Require(IsAffordable(*dimensions, numbers.mCount / 4), kWrongPointCount)) return false;
        surface.InitControlPoints(dimensions->mU, forms[0], dimensions->mV, forms[1]);
        // Reset the flags that a reference clone has copied from its original, because the surface in the
        // file is already flipped.
        surface.SetApplyFlipUV(false);
        surface.SetApplyFlipLinks(false);
    }
    if (pointsRecord) {
        const int count = numbers.mCount / 4;
        // A surface of 4 by 3 needs exactly 12 points, or 48 numbers. The comparison with
        // `GetControlPointsCount` keeps the copy inside the allocated array, and the 64-bit
        // product can't overflow. A mismatch is recorded but doesn't end the function with false,
        // so the knots are still read and checked.
        const bool fits = numbers.mCount % 4 == 0 && count <= surface.GetControlPointsCount() &&
                          count == int64_t(surface.GetUCount()) * surface.GetVCount();
        if (checks.Require(fits, kWrongPointCount)) SetWeightedPoints(numbers, surface, checks);
    }
    return true;
}

// Call this after `ReadNurbsGrid` has succeeded, because the expected numbers come from the
// surface. Both vectors are read even if the first one is wrong.
template <class Surface>
void ReadKnots(KZem& file, Surface& surface, bool acceptsSurplus, KChecks& checks)
{
    checks.Require(ReadVector(file, "KnotVectorU", surface, surface.GetUKnotCount(), &Surface::GetUKnotVector,
                              acceptsSurplus),
                   kWrongUKnots);
    checks.Require(ReadVector(file, "KnotVectorV", surface, surface.GetVKnotCount(), &Surface::GetVKnotVector,
                              acceptsSurplus),
                   kWrongVKnots);
}

void ReadPatchPoints(KZem& file, KZemPatch& patch, KChecks& checks)
{
    KZemPatch::EPatchType types[] = {KZemPatch::eLinear, KZemPatch::eLinear};
    if (const KReadRecord record{file, "PatchType"}) {
        for (KZemPatch::EPatchType& type : types) type = ReadPatchType(file);
    }

    const std::optional<KPair> dimensions = ReadDimensions(file);
    const KReadRecord pointsRecord(file, "Points");
    const KNumbers<double> numbers = pointsRecord ? ReadNumbers<double>(file) : KNumbers<double>();
    // Patches have no weights in the file, so each point takes three numbers.
    const int listed = numbers.mCount / 3;
    if (dimensions) {
        if (!checks.Require(IsAffordable(*dimensions, listed), kWrongPointCount)) return;
        patch.InitControlPoints(dimensions->mU, types[0], dimensions->mV, types[1]);
    }
    if (!pointsRecord) return;
    KZemVector4* points = patch.GetControlPoints();
    // Unlike the NURBS readers, this accepts a wrong number of points. With 16 control points and
    // 30 numbers, the first 10 points are read and the other 6 are placed at the origin. Surplus
    // numbers are ignored. All weights become 1.
    for (int i = 0, count = patch.GetControlPointsCount(); i < count; ++i) {
        points[i] = KZemVector4(0.0, 0.0, 0.0, 1.0);
        if (i < listed) std::copy_n(&numbers[3 * i], 3, &points[i][0]);
    }
    ResetPivot(patch);
}

void ReadPatchFlags(KZem& file, const char* name, KZemPatch& patch, void (KZemPatch::*set)(bool, bool))
{
    const KReadRecord record(file, name);
    if (!record) return;
    // Read into a variable first, because the order in which function arguments are evaluated
    // isn't specified, and the two flags could be exchanged.
    const bool first = file.FieldReadB();
    (patch.*set)(first, file.FieldReadB());
}

}  // namespace

// Used by `WithFlips` before it destroys a flipped copy. For a trimmed surface, the curves are
// cleared first, while the boundaries can still be found through the surface. Geometry of other
// classes, such as `KZemNurb`, is left alone.
void DestroyCopiedCurves(KZemGeometry& copy)
{
    if (auto* surface = KZemCheckedCast<KZemNurbsSurface>(&copy)) {
        for (KZemNode* curve : KZemListSources<KZemNode>(*surface)) curve->Destroy();
    } else if (auto* trimmed = KZemCheckedCast<KZemTrimNurbsSurface>(&copy)) {
        for (KZemBoundary* boundary : KZemListSources<KZemBoundary>(*trimmed)) boundary->ClearCurves();
        trimmed->ClearBoundaries();
    } else if (auto* boundary = KZemCheckedCast<KZemBoundary>(&copy)) {
        boundary->ClearCurves();
    }
}

// A failed cast gives null, which `TransposeIndices` ignores. The indices therefore change only
// for the two surface classes, and only if the links are flipped.
void ApplyFlipLinks(const KZemGeometry& geometry, std::vector<int>& indices)
{
    TransposeIndices(KZemCheckedCast<KZemNurb>(&geometry), indices);
    TransposeIndices(KZemCheckedCast<KZemNurbsSurface>(&geometry), indices);
}

void WithFlippedNurb(KZemNurb& nurb, RecordWriteForm& form, const std::function<void(KZemNurb&)>& write)
{
    WithFlips(nurb, &KZemGeometryConverter::FlipNurb, form, write);
}

// Writes the surface as it is, so a caller that needs flips has to go through `WithFlippedNurb`.
// There is one multiplicity for each control point in a direction.
void WriteNurbGrid(KZem& file, const KZemNurb& nurb, int version, RecordWriteForm& form)
{
    file.FieldWriteI("NurbVersion", version);
    WriteGrid(file, nurb, form);
    WriteNumberRecord(file, form, "MultiplicityU", nurb.GetUMultiplicityVector(), nurb.GetUCount());
    WriteNumberRecord(file, form, "MultiplicityV", nurb.GetVMultiplicityVector(), nurb.GetVCount());
    WriteKnots(file, nurb, form);
}

void WriteNurb(KZem& file, KZemNurb& nurb, RecordWriteForm& form)
{
    // The grid and the layers must come from the same surface, since the flipped copy orders its
    // points differently.
    WithFlippedNurb(nurb, form, [&](KZemNurb& written) {
        WriteNurbGrid(file, written, kNurbVersion, form);
        WriteLayers(file, written, form);
    });
}

void WriteNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordWriteForm& form)
{
    WithFlips(surface, &KZemGeometryConverter::FlipNurbsSurface, form, [&](KZemNurbsSurface& written) {
        file.FieldWriteC("Type", "NurbsSurface");
        file.FieldWriteI("NurbsSurfaceVersion", kVersion);
        WriteGrid(file, written, form);
        WriteKnots(file, written, form);
        WriteLayers(file, written, form);
        file.FieldWriteI("FlipNormals", written.GetFlipNormals());
    });
}

void WriteNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordWriteForm& form)
{
    if (curve.GetControlPointsCount() == 0) return;
    WriteLayers(file, curve, form);
    file.FieldWriteC("Type", "NurbsCurve");
    file.FieldWriteI("NurbsCurveVersion", kVersion);
    file.FieldWriteI("Order", curve.GetOrder());
    file.FieldWriteI("Dimension", curve.GetDimension());
    file.FieldWriteC("Form", GetFormWord(curve.GetType()));
    file.FieldWriteB("Rational", curve.IsRational());
    // The weights are written even if the curve isn't rational, because `ReadNurbsCurve` expects
    // four numbers for each point.
    WriteCurvePoints(file, curve, form);
    WriteNumberRecord(file, form, "KnotVector", curve.GetKnotVector(), curve.GetKnotCount());
}

void WritePatchType(KZem& file, KZemPatch::EPatchType type)
{
    // The range check prevents an access past the end of `kPatchTypes`. No word is written for
    // other types.
    if (type >= 0 && type < int(std::size(kPatchTypes))) file.FieldWriteC(kPatchTypes[type]);
}

void WritePatchGrid(KZem& file, const KZemPatch& patch, RecordWriteForm& form)
{
    file.FieldWriteI("PatchVersion", kVersion);
    WriteDisplay(file, patch);
    {
        const KWriteRecord record(file, "PatchType");
        WritePatchType(file, patch.GetPatchUType());
        WritePatchType(file, patch.GetPatchVType());
    }
    WriteDimensions(file, patch);
    WriteIntegers(file, "Closed", {patch.GetUClosed(), patch.GetVClosed()});
    WriteIntegers(file, "UCapped", {patch.GetUCappedBottom(), patch.GetUCappedTop()});
    WriteIntegers(file, "VCapped", {patch.GetVCappedBottom(), patch.GetVCappedTop()});
    WritePoints(file, patch, false, form);
}

void WritePatch(KZem& file, KZemPatch& patch, RecordWriteForm& form)
{
    if (patch.GetControlPointsCount() == 0) return;
    WritePatchGrid(file, patch, form);
    WriteLayers(file, patch, form);
}

bool WriteTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordWriteForm& form)
{
    // Only the first boundary of region 0 is examined. If it or the underlying surface is missing,
    // or it has no curves, the function returns false before writing anything. The count is
    // checked first so that `GetBoundary` isn't asked for a boundary that doesn't exist.
    const KZemBoundary* first = surface.GetBoundaryCount(0) > 0 ? surface.GetBoundary(0, 0) : nullptr;
    if (!surface.GetNurbsSurface() || !first || first->GetCurveCount() < 1) return false;
    file.FieldWriteI("TrimmedNurbVersion", kVersion);
    file.FieldWriteC("Type", "TrimNurbsSurface");
    file.FieldWriteB("FlipNormals", surface.GetFlipNormals());
    WriteLayers(file, surface, form);
    return true;
}

bool WriteBoundary(KZem& file, KZemBoundary& boundary, RecordWriteForm& form)
{
    if (boundary.GetCurveCount() < 1) return false;
    WriteLayers(file, boundary, form);
    file.FieldWriteC("Type", "Boundary");
    file.FieldWriteI("BoundaryVersion", kVersion);
    return true;
}

void WriteSubdiv(KZem& file, const KZemSubdiv& subdiv)
{
    file.FieldWriteI("GeometryVersion", kVersion);
    file.FieldWriteI("LevelCount", subdiv.GetLevelCount());
    file.FieldWriteI("CurrentLevel", subdiv.GetCurrentLevel());
    file.FieldWriteI("Smoothness", subdiv.GetDisplaySmoothness());
}

// Attributes of other classes write nothing. The results for trimmed surfaces and boundaries can
// be dropped here, because false means that no record was written.
void WriteSurface(KZem& file, KZemNodeAttribute& attribute, RecordWriteForm& form)
{
    if (auto* nurb = KZemCheckedCast<KZemNurb>(&attribute)) {
        WriteNurb(file, *nurb, form);
    } else if (auto* surface = KZemCheckedCast<KZemNurbsSurface>(&attribute)) {
        WriteNurbsSurface(file, *surface, form);
    } else if (auto* curve = KZemCheckedCast<KZemNurbsCurve>(&attribute)) {
        WriteNurbsCurve(file, *curve, form);
    } else if (auto* patch = KZemCheckedCast<KZemPatch>(&attribute)) {
        WritePatch(file, *patch, form);
    } else if (auto* trimmed = KZemCheckedCast<KZemTrimNurbsSurface>(&attribute)) {
        WriteTrimNurbsSurface(file, *trimmed, form);
    } else if (auto* boundary = KZemCheckedCast<KZemBoundary>(&attribute)) {
        WriteBoundary(file, *boundary, form);
    } else if (const auto* subdiv = KZemCheckedCast<KZemSubdiv>(&attribute)) {
        WriteSubdiv(file, *subdiv);
    }
}

bool ReadNurbGrid(KZem& file, KZemNurb& nurb, RecordReadForm& form)
{
    KChecks checks(file, form);
    // A missing version is read as 0 and so counts as old. Files with version 200 keep their
    // closed form.
    const bool isOld = file.FieldReadI("NurbVersion", 0) <= kLastNurbVersionWithoutClosedForm;
    ReadDisplay(file, nurb);
    // If the orders or dimensions are refused, the multiplicities and knots are skipped, because
    // their expected numbers would come from a surface that wasn't set up.
    if (ReadNurbsGrid(file, nurb, isOld && form.ReadsOldClosedNurbAsPeriodic(), checks)) {
        checks.Require(
            ReadVector(file, "MultiplicityU", nurb, nurb.GetUCount(), &KZemNurb::GetUMultiplicityVector),
            kWrongUMultiplicities);
        checks.Require(
            ReadVector(file, "MultiplicityV", nurb, nurb.GetVCount(), &KZemNurb::GetVMultiplicityVector),
            kWrongVMultiplicities);
        ReadKnots(file, nurb, form.AcceptsSurplusNurbKnots(), checks);
    }
    return checks.HavePassed();
}

bool ReadNurb(KZem& file, KZemNurb& nurb, RecordReadForm& form)
{
    // The layers are read even if the grid is faulty, so the result has to be kept until then.
    const bool isSound = ReadNurbGrid(file, nurb, form);
    ReadLayers(file, nurb, form);
    return isSound;
}

bool ReadNurbsSurface(KZem& file, KZemNurbsSurface& surface, RecordReadForm& form)
{
    KChecks checks(file, form);
    ReadDisplay(file, surface);
    // Unlike for `KZemNurb`, "Closed" always stays closed here and surplus knots are never
    // accepted.
    if (ReadNurbsGrid(file, surface, false, checks)) ReadKnots(file, surface, false, checks);
    surface.SetFlipNormals(file.FieldReadI("FlipNormals", 0) != 0);
    ReadLayers(file, surface, form);
    return checks.HavePassed();
}

bool ReadNurbsCurve(KZem& file, KZemNurbsCurve& curve, RecordReadForm& form)
{
    KChecks checks(file, form);
    if (const KReadRecord record{file, "Order"}) {
        const int order = file.FieldReadI();
        if (checks.Require(order >= kUnsetCurveOrder && order <= kMaxOrder, kWrongOrder))
            curve.SetOrder(order);
    }
    curve.SetDimension(KZemNurbsCurve::EDimension(file.FieldReadI("Dimension", curve.GetDimension())));
    curve.SetRationalFlag(file.FieldReadB("Rational", curve.GetRationalFlag()));

    // A curve without "Form" is open, whereas a surface is periodic. An unknown word empties
    // `type` and is reported in the next statement.
    std::optional<KZemNurbsCurve::EType> type = KZemNurbsCurve::eOpen;
    if (const KReadRecord record{file, "Form"}) type = ReadFormWord<KZemNurbsCurve::EType>(file);
    // The form is tested first, so that it is reported even if the order has already failed.
    // Either failure ends the reading before points are allocated.
    if (!checks.Require(type.has_value(), kWrongCurveForm) || !checks.HavePassed()) return false;

    if (const KReadRecord record{file, "Points"}) {
        const KNumbers<double> numbers = ReadNumbers<double>(file);
        if (!checks.Require(numbers.mCount % 4 == 0, kWrongPointCount)) return false;
        // Curves have no record of dimensions, so the number of points follows from the data: 20
        // numbers make 5 points, and 22 are refused above. The allocation can't exceed what the
        // file lists.
        curve.InitControlPoints(numbers.mCount / 4, *type);
        SetWeightedPoints(numbers, curve, checks);
    }
    // The knots are read only if everything before was correct, because their expected number
    // comes from the curve.
    return checks.HavePassed() && checks.Require(ReadVector(file, "KnotVector", curve, curve.GetKnotCount(),
                                                            &KZemNurbsCurve::GetKnotVector),
                                                 kWrongCurveKnots);
}

// Ignores case. A missing or unknown word gives a linear patch and isn't reported as an error.
KZemPatch::EPatchType ReadPatchType(KZem& file)
{
    const char* word = ReadWord(file);
    for (int type = 0; type < int(std::size(kPatchTypes)); ++type) {
        if (KCompareNoCase(word, kPatchTypes[type]) == 0) return KZemPatch::EPatchType(type);
    }
    return KZemPatch::eLinear;
}

bool ReadPatchGrid(KZem& file, KZemPatch& patch, RecordReadForm& form)
{
    KChecks checks(file, form);
    ReadPatchPoints(file, patch, checks);
    ReadDisplay(file, patch);
    ReadPatchFlags(file, "Closed", patch, &KZemPatch::SetClosed);
    ReadPatchFlags(file, "UCapped", patch, &KZemPatch::SetUCapped);
    ReadPatchFlags(file, "VCapped", patch, &KZemPatch::SetVCapped);
    // False only if the dimensions were refused, since `ReadPatchPoints` has no other requirement.
    // The display settings and flags are read even then.
    return checks.HavePassed();
}

bool ReadPatch(KZem& file, KZemPatch& patch, RecordReadForm& form)
{
    const bool isSound = ReadPatchGrid(file, patch, form);
    ReadLayers(file, patch, form);
    return isSound;
}

void ReadTrimNurbsSurface(KZem& file, KZemTrimNurbsSurface& surface, RecordReadForm& form)
{
    // Without this record the surface keeps its current flag, while `ReadNurbsSurface` turns the
    // flag off.
    surface.SetFlipNormals(file.FieldReadB("FlipNormals", surface.GetFlipNormals()));
    ReadLayers(file, surface, form);
}

void ReadSubdiv(KZem& file, KZemSubdiv& subdiv, RecordReadForm&)
{
    // Missing values count as 0. The levels are set up before one of them is made the current
    // level.
    subdiv.InitSubdivLevel(file.FieldReadI("LevelCount", 0), kSubdivScheme, kSubdivPattern);
    subdiv.SetCurrentLevel(file.FieldReadI("CurrentLevel", 0));
    subdiv.SetDisplaySmoothness(KZemSubdiv::SubdivDisplaySmoothness(file.FieldReadI("Smoothness", 0)));
}

}  // namespace zemsdk_vq_infra::native
