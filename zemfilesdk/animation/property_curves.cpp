// The animation of a property in layers.

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

namespace {

bool CanBeAnimated(const KZemProperty& property, const KZemAnimLayer* layer)
{
    return layer && property.IsValid() && property.GetFlag(ZemPropertyFlags::eFlagAnimatable);
}

/// Visits the curve nodes that animate a property in a layer until `visit` answers something other than null,
/// which is the result.
template <class Visit>
KZemAnimCurveNode* FindCurveNode(const KZemProperty& property, const KZemAnimLayer& layer, Visit visit)
{
    for (KZemAnimCurveNode* node : KZemSources<KZemAnimCurveNode>(property)) {
        if (!layer.IsMember(node)) continue;
        if (KZemAnimCurveNode* found = visit(node)) return found;
    }
    return nullptr;
}

}  // namespace

KZemAnimCurveNode* KZemProperty::CreateCurveNode(KZemAnimLayer* layer)
{
    return CanBeAnimated(*this, layer) ? layer->CreateCurveNode(this) : nullptr;
}

KZemAnimCurveNode* KZemProperty::GetCurveNode(KZemAnimLayer* layer, bool create, unsigned int index)
{
    if (!CanBeAnimated(*this, layer)) return nullptr;
    KZemAnimCurveNode* node = FindCurveNode(
        *this, *layer, [&](KZemAnimCurveNode* candidate) { return index-- == 0 ? candidate : nullptr; });
    return node || !create ? node : layer->CreateCurveNode(this);
}

KZemAnimCurve* KZemProperty::GetCurve(const kZemClassId& curveClass, KZemAnimLayer* layer,
                                      const char* channel, bool create)
{
    if (!CanBeAnimated(*this, layer)) return nullptr;
    const KString name = channel ? KString(channel) : GetName();
    KZemAnimCurveNode* node = FindCurveNode(
        *this, *layer, [&](KZemAnimCurveNode* candidate) { return candidate->Find(name.Buffer()); });
    if (!node && create) node = layer->CreateCurveNode(this);
    if (!node) return nullptr;
    KZemAnimCurve* curve = node->GetCurve(name.Buffer(), 0);
    if (!curve && create) curve = node->CreateCurve(curveClass, name.Buffer());
    // Callers take it for one of the class that they ask for.
    return curve && curve->Is(curveClass) ? curve : nullptr;
}

}  // namespace zemsdk_vq_infra
