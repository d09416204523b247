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

/// Builds a user interface for the properties of an object. The builder needs a description of the interface,
/// and a root node, whose class the host derives from `KZemUINode`:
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
    /// Doesn't destroy the interfaces that the builder has created.
    virtual ~KZemUIBuilder();

private:
    /// Binds the node to the property with this name. Override this function to choose the property in
    /// another way.
    virtual void BindProperty(const char* name, const KZemObject& object, KZemUINode& node);

public:
    /// Creates an interface, whose nodes are descendants of `root`. Returns null if this builder has already
    /// created an interface for `root`.
    KZemUIInstance* Build(const KZemUIObject& description, const KZemObject& object, KZemUINode& root);
    /// Destroys the instance and all descendants of its root node. Does nothing if another builder has
    /// created the instance.
    void Destroy(KZemUIInstance* instance);

protected:
    void RecursiveBuild(const KZemUIObject& description, const KZemObject& object, KZemUINode& parent,
                        const char* prefix);
    /// Returns the property with this name, such as "Diffuse|Red". Searches the object that was passed to
    /// `Build`, and the objects that are connected to it. Ignores the first argument.
    KZemProperty FindProperty(KZemProperty, const char* name) const;

private:
    friend class KZemUIInstance;

    using KPropertyMap = KMap<KString, KZemProperty, KZemStringCompare>;

    /// The state of a recursive walk over connected objects. `mInside` contains the objects that the walk has
    /// entered and not yet left. The walk doesn't enter these objects again, because connections can form
    /// cycles.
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
