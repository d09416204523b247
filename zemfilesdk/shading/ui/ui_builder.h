#pragma once

#include <unordered_set>

#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"
#include "zemfilesdk/shading/ui/ui_instance.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemUINode;
class KZemUIObject;

/// Builds a user interface for the properties of an object. It needs a description of the interface, and a
/// root node of the host's class:
///
/// ```
/// KZemUIDefinitionBuilder descriptions;
/// descriptions.Build(*material);
/// KZemUIBuilder builder;
/// KZemUIInstance* ui = builder.Build(descriptions.GetUIDefinition(), *material, root);
/// ```
///
/// Each widget gets a node, which is bound to the property whose name is the "id" of the widget. Afterwards,
/// the nodes update their views when the properties change.
class ZEMSDK_API KZemUIBuilder {
public:
    /// Compares strings byte by byte.
    struct ZEMSDK_API KZemStringCompare {
        int operator()(const KString& a, const KString& b) const;
    };

    KZemUIBuilder();
    KZemUIBuilder(const KZemUIBuilder&) = delete;
    KZemUIBuilder& operator=(const KZemUIBuilder&) = delete;
    /// Doesn't destroy the instances.
    virtual ~KZemUIBuilder();

private:
    /// Binds the node to the property with this name. Override the function to choose properties in another
    /// way.
    virtual void BindProperty(const char* name, const KZemObject& object, KZemUINode& node);

public:
    /// Creates the nodes as descendants of `root`. Returns null if `root` already has an interface that was
    /// built by this builder.
    KZemUIInstance* Build(const KZemUIObject& description, const KZemObject& object, KZemUINode& root);
    /// Destroys the instance and all descendants of its root node. Does nothing if the instance was built by
    /// another builder.
    void Destroy(KZemUIInstance* instance);

protected:
    void RecursiveBuild(const KZemUIObject& description, const KZemObject& object, KZemUINode& parent,
                        const char* prefix);
    /// Returns the property with a name such as "Diffuse|Red". It can belong to the object of the current
    /// `Build` or to an object that is connected to it. Ignores the first argument.
    KZemProperty FindProperty(KZemProperty, const char* name) const;

private:
    friend class KZemUIInstance;

    using KPropertyMap = KMap<KString, KZemProperty, KZemStringCompare>;

    /// The state of a recursive walk over connections, which can contain cycles.
    struct KWalk {
        std::unordered_set<const KZemObject*> mInside;
        int mLevel = 0;
        int mCount = 0;
    };
    class KStep;

    void CreatePropertyMap(KZemProperty property, const KString& prefix);
    void AddDecalProperties(const KZemProperty& diffuse);
    void ClearPropertyMap();

    KArrayTemplate<KZemUIInstance*> mInstances;
    KPropertyMap mProperties;
    KWalk mWalk;
};

}  // namespace zemsdk_vq_infra
