#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemAnimCurve;
class KZemAnimCurveNode;

/// The curves that animate one property in one layer.
///
/// The node of a property with several components is compound: its sources are further curve nodes, one
/// channel for each component ("X", "Y", "Z"), which hold the curves. All others hold their curves
/// themselves. Nodes have no clones.
class ZEMSDK_API KZemAnimCurveNode : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemAnimCurveNode);

public:
    /// A node with the channels that the type of the property asks for, not yet connected to anything; the
    /// scene tells the manager. `KZemAnimLayer::CreateCurveNode` is what animates a property.
    static KZemAnimCurveNode* CreateTypedCurveNode(KZemProperty& property, KZemScene* scene);

    /// The name under which a property is animated: "T", "R" and "S" for the local translation, rotation and
    /// scaling of a node, else the property's own.
    static KString GetChannelName(const KZemProperty& property);

    /// Whether there are channels and no curves beside them.
    bool IsCompound() const;

    /// This node when the name only begins with its name, else the first channel below that has the name.
    KZemAnimCurveNode* Find(const char* name);

    /// A new curve of a channel. Null without such a channel, and for a class that isn't one of curves.
    KZemAnimCurve* CreateCurve(const kZemClassId& curveClass, const char* channel);
    /// A curve of a channel, or of this node when it has no such channel.
    KZemAnimCurve* GetCurve(const char* channel, int index = 0);

    /// The time from the first key to the last one of all curves that have two or more. False, and no change,
    /// when there is no such curve.
    bool GetAnimationInterval(KTime& start, KTime& stop);

protected:
    /// The first node of that name, from `start` downwards.
    KZemAnimCurveNode* Find(KZemAnimCurveNode* start, const KString& name);

private:
    KZemAnimCurve* GetCurve(const KZemAnimCurveNode* node, int index) const;
};

}  // namespace zemsdk_vq_infra
