#include "zemfilesdk/animation/anim_curve_node.h"

#include <algorithm>
#include <cstring>
#include <set>
#include <vector>

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/connected_objects_p.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemAnimCurveNode);

namespace {

constexpr const char* kChannelNames[][2] = {
    {"Lcl Translation", "T"},
    {"Lcl Rotation", "R"},
    {"Lcl Scaling", "S"},
};

/// Returns the names of the components of a data type. Each name is a single character.
const char* GetChannels(EZemType type)
{
    switch (type) {
        case eZemVector3:
            return "XYZ";
        case eZemVector4:
            return "XYZW";
        case eZemMatrix:
            return "0123456789ABCDEF";
        default:
            return "";
    }
}

/// Calls `visit` for a node and the nodes inside it until `visit` returns true. Returns the node for which
/// `visit` returned true, or null. Nodes from files can be connected in cycles and nested deeply, so this
/// function visits each node once, and doesn't recurse.
template <class Visit>
KZemAnimCurveNode* FindChannel(KZemAnimCurveNode* start, Visit visit)
{
    std::set<KZemAnimCurveNode*> seen;
    std::vector<KZemAnimCurveNode*> next = {start};
    while (!next.empty()) {
        KZemAnimCurveNode* node = next.back();
        next.pop_back();
        if (!node || !seen.insert(node).second) continue;
        if (visit(*node)) return node;
        for (int i = node->GetSrcObjectCount(KZemAnimCurveNode::ClassId) - 1; i >= 0; --i) {
            next.push_back(
                KZemCheckedCast<KZemAnimCurveNode>(node->GetSrcObject(KZemAnimCurveNode::ClassId, i)));
        }
    }
    return nullptr;
}

}  // namespace

KZemAnimCurveNode::KZemAnimCurveNode(KZemSdkManager& manager, const char* name) : KZemObject(manager, name) {}

KZemAnimCurveNode::~KZemAnimCurveNode() = default;

KZemAnimCurveNode* KZemAnimCurveNode::CreateTypedCurveNode(KZemProperty& property, KZemScene* scene)
{
    if (!scene || !property.IsValid()) return nullptr;
    // `KZemScene` belongs to a higher layer of the source tree, so its header can't be included here. The
    // cast is safe, because objects use single inheritance.
    KZemSdkManager* manager = reinterpret_cast<KZemObject*>(scene)->GetZemSdkManager();
    KZemAnimCurveNode* node = Create(manager, GetChannelName(property).Buffer());
    if (!node) return nullptr;
    for (const char* channel = GetChannels(property.GetPropertyDataType().GetType()); *channel; ++channel) {
        Create(node, KString(*channel, 1).Buffer());
    }
    return node;
}

KString KZemAnimCurveNode::GetChannelName(const KZemProperty& property)
{
    const KString name = property.GetName();
    for (const auto& [propertyName, channelName] : kChannelNames) {
        if (name == propertyName) return channelName;
    }
    return name;
}

bool KZemAnimCurveNode::IsCompound() const
{
    return GetSrcObjectCount(ClassId) > 0 && GetSrcObjectCount(KZemAnimCurve::ClassId) == 0;
}

KZemAnimCurveNode* KZemAnimCurveNode::Find(const char* name)
{
    if (!name || !*name) return nullptr;
    const bool beginsWithOwnName = std::strncmp(name, GetName(), std::strlen(GetName())) == 0;
    return beginsWithOwnName ? this : Find(this, name);
}

KZemAnimCurveNode* KZemAnimCurveNode::Find(KZemAnimCurveNode* start, const KString& name)
{
    return FindChannel(start, [&](const KZemAnimCurveNode& node) { return name == node.GetName(); });
}

KZemAnimCurve* KZemAnimCurveNode::CreateCurve(const kZemClassId& curveClass, const char* channel)
{
    KZemAnimCurveNode* node = Find(channel);
    if (!node) return nullptr;
    auto* curve = KZemCheckedCast<KZemAnimCurve>(GetZemSdkManager()->CreateClass(curveClass, ""));
    if (curve) node->ConnectSrcObject(curve);
    return curve;
}

KZemAnimCurve* KZemAnimCurveNode::GetCurve(const char* channel, int index)
{
    const KZemAnimCurveNode* node = Find(channel);
    return GetCurve(node ? node : this, index);
}

KZemAnimCurve* KZemAnimCurveNode::GetCurve(const KZemAnimCurveNode* node, int index) const
{
    return KZemCheckedCast<KZemAnimCurve>(node->GetSrcObject(KZemAnimCurve::ClassId, index));
}

bool KZemAnimCurveNode::GetAnimationInterval(KTime& start, KTime& stop)
{
    bool isAnimated = false;
    FindChannel(this, [&](const KZemAnimCurveNode& node) {
        for (const KZemAnimCurve* curve : KZemSources<KZemAnimCurve>(node)) {
            KTime first, last;
            if (!curve->GetTimeInterval(first, last)) continue;
            start = isAnimated ? std::min(start, first) : first;
            stop = isAnimated ? std::max(stop, last) : last;
            isAnimated = true;
        }
        return false;
    });
    return isAnimated;
}

}  // namespace zemsdk_vq_infra
