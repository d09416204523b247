#include <vector>

#include "zemfilesdk/animation/anim_curve_node.h"
#include "zemfilesdk/animation/curve.h"
#include "zemfilesdk/animation/curve_node.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/membership_hold.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/geometry/geometry_exchange_p.h"
#include "zemfilesdk/geometry/layer_element_material.h"
#include "zemfilesdk/geometry/layer_element_texture.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/take_index_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Connects the `KZemAnimCurveNode`s of the source to the destination as well, so that animation layers
/// animate both properties.
void ShareCurveNodes(const KZemProperty& source, KZemProperty destination)
{
    if (!source.IsValid() || !destination.IsValid()) return;
    for (int i = 0; i < source.GetSrcObjectCount(KZemAnimCurveNode::ClassId); ++i) {
        KZemObject* curveNode = source.GetSrcObject(KZemAnimCurveNode::ClassId, i);
        if (!destination.IsConnectedSrcObject(curveNode)) destination.ConnectSrcObject(curveNode);
    }
}

/// If the take "Default" is animated, creates the other takes of the source in the destination. Without them,
/// the destination would play "Default" instead. Call this before copying any animation, since new takes
/// start as copies of "Default".
void CreateMissingTakes(const KZemGeometry& source, KZemGeometry& destination)
{
    KTime start, stop;
    if (!source.GetDefaultTakeNode()->GetAnimationInterval(start, stop)) return;
    for (int take = 1; take < source.GetTakeNodeCount(); ++take) {
        const char* name = source.GetTakeNodeName(take);
        if (!KZemFindTake(destination, name)) destination.CreateTakeNode(name);
    }
}

/// Whether the curves of a take have to be copied. Curves without keys aren't copied from the take "Default",
/// which has the index 0, since they only repeat the value of the property there.
bool HasOwnAnimation(const KFCurveNode* curves, int take)
{
    return curves && (take > 0 || curves->KeyGetCount(true) > 0);
}

/// Copies the animation of properties that both geometries have, and connects the objects to which these
/// properties refer. For the weights of shapes, `KZemCopyShapeWeights` has to be called too.
void CopyAnimation(KZemGeometry& source, KZemGeometry& destination)
{
    const KZemMembershipHold hold;
    CreateMissingTakes(source, destination);
    for (KZemProperty property = source.GetFirstProperty(); property.IsValid();
         property = source.GetNextProperty(property)) {
        KZemProperty copy = destination.FindProperty(property.GetName());
        if (!copy.IsValid() || copy.GetPropertyDataType() != property.GetPropertyDataType()) continue;
        for (int take = 0; take < source.GetTakeNodeCount(); ++take) {
            const char* takeName = source.GetTakeNodeName(take);
            KFCurveNode* curves = property.GetKFCurveNode(false, takeName);
            KFCurveNode* copied =
                HasOwnAnimation(curves, take) ? copy.GetKFCurveNode(true, takeName) : nullptr;
            if (copied) copied->CopyFrom(curves);
        }
        for (KZemObject* object : KZemSources(property)) {
            if (!copy.IsConnectedSrcObject(object)) copy.ConnectSrcObject(object);
        }
    }
}

}  // namespace

void KZemCopyShapeWeights(KZemGeometry& source, KZemGeometry& destination)
{
    if (&source == &destination) return;
    const KZemMembershipHold hold;
    CreateMissingTakes(source, destination);
    for (int shape = 0; shape < source.GetShapeCount(); ++shape) {
        const char* name = source.GetShapeName(shape);
        // Set the weight before copying its curves. Setting the weight later would change the copied curves.
        destination.SetDefaultShape(name, source.GetDefaultShape(shape));
        for (int take = 0; take < source.GetTakeNodeCount(); ++take) {
            const char* takeName = source.GetTakeNodeName(take);
            const KFCurve* curve = source.GetShapeChannel(shape, false, takeName);
            if (take == 0 && curve && curve->KeyGetCount() == 0) continue;
            KFCurve* copy = curve ? destination.GetShapeChannel(name, true, takeName) : nullptr;
            if (copy) copy->CopyFrom(*curve, true);
        }
        ShareCurveNodes(source.FindProperty(name), destination.FindProperty(name));
    }
    for (int take = 1; take < destination.GetTakeNodeCount(); ++take) {
        if (KString(destination.GetTakeNodeName(take)) == source.GetCurrentTakeNodeName())
            destination.SetCurrentTakeNode(take);
    }
}

bool KZemExchangeGeometry(KZemNode& node, KZemGeometry& replacement)
{
    KZemGeometry* old = node.GetGeometry();
    if (!old) return false;
    if (old == &replacement) return true;
    for (int i = 0; KZemLayer* layer = replacement.GetLayer(i); ++i) {
        if (KZemLayerElementMaterial* materials = layer->GetMaterials())
            materials->GetDirectArray().KeepToNode();
        for (int channel = KZemLayerElement::eDiffuseTextures; channel < KZemLayerElement::eTypeCount;
             ++channel) {
            if (auto* textures = layer->GetTextures(KZemLayerElement::ELayerElementType(channel)))
                textures->GetDirectArray().KeepToNode();
        }
    }
    const int oldIndex = node.GetDefaultNodeAttributeIndex();
    if (!node.IsConnectedSrcObject(&replacement) && !node.AddNodeAttribute(&replacement)) return false;
    CopyAnimation(*old, replacement);
    KZemCopyShapeWeights(*old, replacement);
    node.RemoveNodeAttribute(old);

    // Hosts and files refer to attributes by index. Move the attributes that followed the old geometry to the
    // end, so that they follow the new one and keep their indices.
    std::vector<KZemNodeAttribute*> followers;
    for (int i = oldIndex, end = node.GetNodeAttributeIndex(&replacement); i < end; ++i)
        followers.push_back(node.GetNodeAttributeByIndex(i));
    for (KZemNodeAttribute* follower : followers) node.AddNodeAttribute(node.RemoveNodeAttribute(follower));
    node.SetDefaultNodeAttributeIndex(node.GetNodeAttributeIndex(&replacement));

    KZemDestroyIfUnused(*old);
    return true;
}

void KZemDestroyIfUnused(KZemGeometryBase& replaced)
{
    if (replaced.GetDstObjectCount(KZemNode::ClassId) == 0 &&
        replaced.GetDstObjectCount(KZemGeometry::ClassId) == 0)
        replaced.Destroy();
}

}  // namespace zemsdk_vq_infra
