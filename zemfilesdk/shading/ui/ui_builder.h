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

/// Makes the live interface of an object from its description, with the nodes of the host:
///
/// ```
/// KZemUIDefinitionBuilder descriptions;
/// descriptions.Build(*material);
/// KZemUIBuilder builder;
/// KZemUIInstance* ui = builder.Build(descriptions.GetUIDefinition(), *material, root);
/// ```
///
/// Each widget gets a node, which is bound to the property that its "id" names. From then on the interface
/// follows the object.
class ZEMSDK_API KZemUIBuilder {
public:
    /// Byte by byte.
    struct ZEMSDK_API KZemStringCompare {
        int operator()(const KString& a, const KString& b) const;
    };

    KZemUIBuilder();
    KZemUIBuilder(const KZemUIBuilder&) = delete;
    KZemUIBuilder& operator=(const KZemUIBuilder&) = delete;
    /// The instances stay.
    virtual ~KZemUIBuilder();

private:
    /// Gives the node the property of that name. A host may choose it in another way.
    virtual void BindProperty(const char* name, const KZemObject& object, KZemUINode& node);

public:
    /// Null while the root has an interface of this builder.
    KZemUIInstance* Build(const KZemUIObject& description, const KZemObject& object, KZemUINode& root);
    /// Deletes all nodes below the root too. Instances of others are left alone.
    void Destroy(KZemUIInstance* instance);

protected:
    void RecursiveBuild(const KZemUIObject& description, const KZemObject& object, KZemUINode& parent,
                        const char* prefix);
    /// During a `Build`: a property of the object, or of what is connected to it, by a name such as
    /// "Diffuse|Red". The first argument isn't used.
    KZemProperty FindProperty(KZemProperty, const char* name) const;

private:
    friend class KZemUIInstance;

    using KPropertyMap = KMap<KString, KZemProperty, KZemStringCompare>;

    /// Where a walk over connections is, which may go in circles.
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
