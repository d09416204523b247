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

/// Finds the description of an object's user interface, or makes one from the object's properties.
///
/// A host derives from it to choose the widgets of some properties itself.
class ZEMSDK_API KZemUIDefinitionBuilder {
public:
    KZemUIDefinitionBuilder();
    virtual ~KZemUIDefinitionBuilder();
    KZemUIDefinitionBuilder(const KZemUIDefinitionBuilder&) = delete;
    KZemUIDefinitionBuilder& operator=(const KZemUIDefinitionBuilder&) = delete;

    /// In this order: the file that the object's property of that name tells, "UIDefinition" by default; a
    /// definition among the object's sources; the same of the object that this one refers to; a new
    /// description.
    void Build(const KZemObject& object, const char* propertyName = nullptr);
    /// Describes the property and those below it.
    void Build(const KZemProperty& property);

    /// After a `Build`. A definition that the builder made lives until the next one, or until the builder
    /// goes.
    const KZemUIDefinition& GetUIDefinition() const;

private:
    /// The widget of a property, or null for the usual one.
    virtual KZemUIWidgetDefinition* SpecificCreateWidgetDefinition(KZemProperty property);

    /// Of this name, in place of the one before.
    KZemUIDefinition* RenewOwnedDefinition(const char* name);
    void DestroyOwnedDefinition();
    /// Follows clones to what they were cloned from.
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
    /// How many the definition that is being made has so far.
    int mWidgetCount = 0;
};

}  // namespace zemsdk_vq_infra
