#pragma once

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemAnimCurve;
class KZemAnimCurveNode;

/// Contains the curves that animate a property in one animation layer.
///
/// If a property has three or more components, its curve node is compound: it contains a curve node for each
/// component, such as "X", "Y" and "Z", and these contain the curves. Other curve nodes contain their curves
/// directly. Curves and nested curve nodes are connected as sources. Curve nodes can't be cloned.
class ZEMSDK_API KZemAnimCurveNode : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemAnimCurveNode);

public:
    /// Creates a curve node for a property, in the SDK manager of `scene`. If the property has three or more
    /// components, the node contains another curve node for each component. Returns null if the scene is null
    /// or the property is invalid.
    ///
    /// The new node isn't connected to anything. To animate a property, call `KZemAnimLayer::CreateCurveNode`
    /// instead.
    static KZemAnimCurveNode* CreateTypedCurveNode(KZemProperty& property, KZemScene* scene);

    /// Returns the name for the curve node of a property: "T", "R" and "S" for the local translation,
    /// rotation and scaling of a node, otherwise the name of the property.
    static KString GetChannelName(const KZemProperty& property);

    /// Whether this node contains other curve nodes, but no curves.
    bool IsCompound() const;

    /// Returns this node if `name` begins with the name of this node. Otherwise returns the first nested
    /// curve node whose name is exactly `name`, or null if there is none.
    KZemAnimCurveNode* Find(const char* name);

    /// Creates a curve in the curve node that `Find` returns for `channel`. Returns null if there is no such
    /// node, or if `curveClass` isn't a class of curves.
    KZemAnimCurve* CreateCurve(const kZemClassId& curveClass, const char* channel);
    /// Returns a curve by its index. Searches the curve node that `Find(channel)` returns, or this node if
    /// `Find` returns null. Returns null if there is no curve with this index.
    KZemAnimCurve* GetCurve(const char* channel, int index = 0);

    /// Gets the time span from the first to the last key of all curves, including those of nested curve
    /// nodes. Ignores curves with fewer than two keys. If all curves are ignored, returns false and doesn't
    /// change `start` and `stop`.
    bool GetAnimationInterval(KTime& start, KTime& stop);

protected:
    /// Returns the first curve node with this name: `start` or a curve node inside it. Returns null if there
    /// is none.
    KZemAnimCurveNode* Find(KZemAnimCurveNode* start, const KString& name);

private:
    KZemAnimCurve* GetCurve(const KZemAnimCurveNode* node, int index) const;
};

}  // namespace zemsdk_vq_infra
