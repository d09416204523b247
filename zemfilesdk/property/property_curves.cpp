// The animation of a property, in layers and in takes. Its classes stand above the properties.

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/animation/anim_layer.h"
#include "zemfilesdk/animation/curve_node.h"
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
    for (int i = 0; KZemObject* source = property.GetSrcObject(KZemAnimCurveNode::ClassId, i); ++i) {
        KZemAnimCurveNode* node = KZemCheckedCast<KZemAnimCurveNode>(source);
        if (!node || !layer.IsMember(node)) continue;
        if (KZemAnimCurveNode* found = visit(node)) return found;
    }
    return nullptr;
}

}  // namespace

// Layers.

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

// Takes.

KFCurve* KZemProperty::GetKFCurve(const char* channel, const char* takeName)
{
    KFCurveNode* node = GetKFCurveNode(false, takeName);
    if (node && channel) node = node->FindRecursive(channel);
    return node ? node->FCurveGet() : nullptr;
}

// WAITS FOR `KZemTakeNode` and `KZemTakeNodeContainer`: the search of the owner's take nodes for a channel,
// the making of take node and channel, and the current take of the owner's scene in place of a null name.
// Only such containers are animated in takes, so until they come null is the answer for every owner.

KFCurveNode* KZemProperty::GetKFCurveNode(bool, const char*)
{
    return nullptr;
}

KFCurveNode* KZemProperty::CreateKFCurveNode(const char*)
{
    return nullptr;
}

KFCurve* KZemProperty::GetKFCurve(const char*)
{
    return nullptr;
}

}  // namespace zemsdk_vq_infra
