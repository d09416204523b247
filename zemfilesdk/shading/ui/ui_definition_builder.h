#pragma once

#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/property/property.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemSdkManager;
class KZemUIDefinition;
class KZemUIObject;
class KZemUIWidgetDefinition;

/// Finds the description of an object's user interface, or creates one from the object's properties.
///
/// To choose other widgets for some properties, override `SpecificCreateWidgetDefinition`.
class ZEMSDK_API KZemUIDefinitionBuilder {
public:
    KZemUIDefinitionBuilder();
    virtual ~KZemUIDefinitionBuilder();
    KZemUIDefinitionBuilder(const KZemUIDefinitionBuilder&) = delete;
    KZemUIDefinitionBuilder& operator=(const KZemUIDefinitionBuilder&) = delete;

    /// Uses the first description that it finds:
    ///
    /// - the file whose path is in the object's property `propertyName`, by default "UIDefinition"
    /// - a `KZemUIDefinition` among the object's sources
    /// - for a reference clone, the description of its original
    ///
    /// If there is none, or if the object is a document, creates a description from the object's properties.
    void Build(const KZemObject& object, const char* propertyName = nullptr);
    /// Creates a description from the property and its descendants.
    void Build(const KZemProperty& property);

    /// Returns the description that the last `Build` has found or created. A description that the builder has
    /// created exists until the next `Build`, or until the builder is destroyed.
    const KZemUIDefinition& GetUIDefinition() const;

private:
    /// Returns the widget for a property, or null to use the default widget.
    virtual KZemUIWidgetDefinition* SpecificCreateWidgetDefinition(KZemProperty property);

    /// Destroys the definition that the builder owns, and creates an empty one with this name.
    KZemUIDefinition* RenewOwnedDefinition(const char* name);
    void DestroyOwnedDefinition();
    /// Stores the definition in `mFoundDefinition`. If it is a reference clone, stores its original instead,
    /// because clones have no widgets.
    void SetFoundDefinition(KZemUIDefinition* definition);

    KZemUIDefinition* ImportDefinition(const KZemObject& object, const char* url,
                                       KZemUIDefinition* container);
    void BuildDecal(const KZemObject& object, const char* url);
    void CreateDefinition(KZemUIObject& parent, const KZemProperty& property);
    void ResursiveCreateDefinition(KZemUIObject& parent, const KZemProperty& firstProperty, int level);
    KZemUIWidgetDefinition* CreateWidgetDefinition(const KZemProperty& property);
    KZemUIWidgetDefinition* CreateWidget(const char* className, const char* name);
    void CreateChoices(KZemUIWidgetDefinition& list, const KZemProperty& property);

    KZemSdkManager* mManager = nullptr;
    KZemWeakPointer<KZemUIDefinition> mOwnedDefinition;
    KZemWeakPointer<KZemUIDefinition> mFoundDefinition;
    /// The number of widgets that have been created for `mOwnedDefinition`.
    int mWidgetCount = 0;
};

}  // namespace zemsdk_vq_infra
