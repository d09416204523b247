// Finds and creates the animation curves of a property in a layer.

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

/// Calls `visit` for the curve nodes that animate the property in the layer, until it returns a node. Returns
/// this node, or null if there is none.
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
    // Callers cast the result to `curveClass`, so don't return a curve of another class.
    return curve && curve->Is(curveClass) ? curve : nullptr;
}

}  // namespace zemsdk_vq_infra
