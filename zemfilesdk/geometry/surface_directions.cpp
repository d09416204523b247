#include "zemfilesdk/geometry/surface_directions_p.h"

#include "zemfilesdk/math/kernels.h"

namespace zemsdk_vq_infra {

namespace {

/// Returns `direction` with the length and w of `old`. Adding 0.0 converts -0 to 0, so that files don't
/// contain "-0".
KZemVector4 WithLengthAndW(const KZemVector4& direction, const KZemVector4& old)
{
    const double length = direction.Length();
    if (length == 0) return old;
    const double scale = old.Length() / length;
    return {direction.x * scale + 0.0, direction.y * scale + 0.0, direction.z * scale + 0.0, old.w};
}

}  // namespace

KZemVector4 KZemComputePolygonNormal(const KZemVector4* positions, const int* points, int size)
{
    KZemVector4 sum(0, 0, 0);
    for (int i = 2; i < size; ++i) {
        const KZemVector4& first = positions[points[0]];
        sum += (positions[points[i - 1]] - first).CrossProduct(positions[points[i]] - first);
    }
    return sum;
}

bool KZemReversesWinding(const KZemXMatrix& transform)
{
    const double* m = transform;
    const double determinant = KgeDeterminant(m);
    // Due to rounding, a matrix that flattens polygons can have a determinant slightly below 0. Such a matrix
    // doesn't count as reversing the winding.
    return determinant < 0 &&
           -determinant > kKgeSingular * KgeLength(m) * KgeLength(m + 4) * KgeLength(m + 8);
}

KZemVector4 KZemTransformNormal(const KZemXMatrix& transform, const KZemVector4& normal)
{
    // Multiply by the cofactor matrix, which equals the transposed inverse except for a factor. It also
    // exists if the matrix can't be inverted.
    const KZemVector4 x = transform.GetRow(0), y = transform.GetRow(1), z = transform.GetRow(2);
    const KZemVector4 turned =
        y.CrossProduct(z) * normal.x + z.CrossProduct(x) * normal.y + x.CrossProduct(y) * normal.z;
    return WithLengthAndW(KZemReversesWinding(transform) ? -turned : turned, normal);
}

KZemVector4 KZemTransformDirection(KZemLayerElement::ELayerElementType type, const KZemXMatrix& transform,
                                   const KZemVector4& direction)
{
    if (type == KZemLayerElement::eNormal) return KZemTransformNormal(transform, direction);
    return WithLengthAndW(transform.MultT(direction) - transform.GetT(), direction);
}

std::vector<KZemDirections> KZemListDirections(const KZemLayerContainer& container)
{
    std::vector<KZemDirections> directions;
    for (const KZemElementView& view : KZemViewElements(container)) {
        if (view.mType == KZemLayerElement::eNormal || view.mType == KZemLayerElement::eBinormal ||
            view.mType == KZemLayerElement::eTangent) {
            const auto* element = static_cast<KZemLayerElementTemplate<KZemVector4>*>(view.mElement);
            directions.push_back({view.mType, &element->GetDirectArray()});
        }
    }
    return directions;
}

}  // namespace zemsdk_vq_infra
