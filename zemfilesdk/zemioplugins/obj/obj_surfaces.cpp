// Reads the free-form surfaces of OBJ files, and skips the curves.

#include "zemfilesdk/geometry/nurb.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/texture.h"
#include "zemfilesdk/zemioplugins/obj/reader_obj_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kSamplesPerSpan = 3;
/// The number of words in a "surf" line that define the ranges of u and v. The control points come after
/// these words.
constexpr int kRangeWords = 4;

/// Appends the numbers in the rest of the line to `knots`. If a word isn't a number, appends the previous
/// number of the line again, or 0 if there is none.
void AppendKnots(KLineScanner& line, std::vector<double>& knots)
{
    double knot = 0;
    for (std::string_view word; !(word = line.Word()).empty();) {
        KLineScanner(word).Read(knot);
        knots.push_back(knot);
    }
}

/// Returns the number of control points in one direction, or 0 if the degree or the number of knots is too
/// small.
int64_t CountVertices(const std::vector<double>& knots, int degree)
{
    return degree >= 1 ? std::max<int64_t>(int64_t(knots.size()) - degree - 1, 0) : 0;
}

}  // namespace

void KZemReaderObj::ReadSurfaceType(std::string_view rest)
{
    constexpr std::pair<std::string_view, KObjSurf::EType> kTypes[] = {
        {"bmatrix", KObjSurf::eBasisMatrix}, {"bezier", KObjSurf::eBezier}, {"bspline", KObjSurf::eBSpline},
        {"cardinal", KObjSurf::eCardinal},   {"taylor", KObjSurf::eTaylor},
    };
    KLineScanner line(rest);
    std::string_view word = line.Word();
    if (word == "rat") {
        mState->freeForm.isRational = true;
        word = line.Word();
    }
    for (const auto& [name, type] : kTypes) {
        if (word == name) mState->freeForm.type = type;
    }
}

void KZemReaderObj::SkipCurve()
{
    std::string_view keyword, rest;
    while (ReadLine(keyword, rest) && keyword != "end") {
    }
}

/// Reads a surface and adds it to the scene. Skips surfaces that are invalid or not supported. Returns false
/// only after an error that ends the import.
bool KZemReaderObj::ReadSurface(KZemScene& scene, std::string_view rest)
{
    KObjSurf surface = mState->freeForm;
    if (surface.type == KObjSurf::eNone) return Fail("\"surf\" comes before any \"cstype\"");
    surface.material = mState->material;
    // Ignore the result: `CreateZemGeometryFromObjSurf` checks the number of control points.
    ParseObjSurf(&surface, rest);

    bool isComplete = false;
    for (std::string_view keyword; !isComplete && ReadLine(keyword, rest);) {
        isComplete = keyword == "end";
        if (keyword != "parm" || rest.empty()) continue;
        KLineScanner line(rest);
        const char direction = line.Word().front();
        if (direction == 'u') AppendKnots(line, surface.knotsU);
        if (direction == 'v') AppendKnots(line, surface.knotsV);
    }

    KZemNode* node = KZemNode::Create(&mManager, "");
    if (!node) return Fail("the node of the surface can't be created");
    if (KZemGeometry* geometry = isComplete ? CreateZemGeometryFromObjSurf(&surface, node) : nullptr) {
        node->SetNodeAttribute(geometry);
        scene.GetRootNode()->AddChild(node);
        mState->surfaces.push_back({node, mState->groupName});
    } else {
        node->Destroy();
        ReportOnce("surf");
    }
    return true;
}

bool KZemReaderObj::ParseObjSurf(KObjSurf* surface, std::string_view rest)
{
    KLineScanner line(rest);
    for (int i = 0; i < kRangeWords; ++i) {
        if (line.Word().empty()) return false;
    }
    for (std::string_view word; !(word = line.Word()).empty();) {
        KIndexGroup reference;
        if (!ParseVertexGroup(reference, word)) return false;
        const int index = ConvertIndex(reference.v, int(mState->vertices.size()));
        if (index >= 0) surface->vertices.push_back(index);
    }
    return true;
}

KZemGeometry* KZemReaderObj::CreateZemGeometryFromObjSurf(KObjSurf* surface, KZemNode* node)
{
    if (surface->type != KObjSurf::eBSpline || !surface->isRational) return nullptr;
    const int64_t countU = CountVertices(surface->knotsU, surface->degreeU);
    const int64_t countV = CountVertices(surface->knotsV, surface->degreeV);
    const auto count = int64_t(surface->vertices.size());
    if (count == 0 || countU == 0 || count % countU != 0 || count / countU != countV) return nullptr;

    KZemNurb* nurb = KZemNurb::Create(&mManager, "");
    if (!nurb) return nullptr;
    // The directions are swapped: v in the file is U in `KZemNurb`.
    nurb->SetOrder(unsigned(surface->degreeV) + 1, unsigned(surface->degreeU) + 1);
    nurb->InitControlPoints(int(countV), KZemNurb::eOpen, int(countU), KZemNurb::eOpen);
    nurb->SetStep(kSamplesPerSpan, kSamplesPerSpan);
    if (nurb->GetControlPointsCount() != count || nurb->GetUKnotCount() != int64_t(surface->knotsV.size()) ||
        nurb->GetVKnotCount() != int64_t(surface->knotsU.size())) {
        nurb->Destroy();
        return nullptr;
    }
    std::copy(surface->knotsV.begin(), surface->knotsV.end(), nurb->GetUKnotVector());
    std::copy(surface->knotsU.begin(), surface->knotsU.end(), nurb->GetVKnotVector());
    KZemVector4* points = nurb->GetControlPoints();
    for (int i = 0; i < count; ++i)
        points[SwapArrayIndex(i, int(countV), int(countU))] = mState->vertices[surface->vertices[i]];

    if (KObjMaterial* assigned = surface->material) {
        assigned->isUsed = true;
        nurb->AM(assigned->material, 0, node, false);
        if (assigned->texture) {
            assigned->texture->SetSwapUV(true);
            nurb->AT(assigned->texture, 0, KZemLayerElement::eDiffuseTextures);
        }
    }
    return nurb;
}

int KZemReaderObj::SwapArrayIndex(int index, int a, int b)
{
    return index / b + index % b * a;
}

}  // namespace zemsdk_vq_infra
