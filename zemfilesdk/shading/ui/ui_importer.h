#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/importer.h"

struct _xmlNode;

namespace zemsdk_vq_infra {

class KZemUIDefinition;
class KZemUIObject;

/// Reads descriptions of user interfaces from XML files:
///
/// ```
/// <qmarui>
///   <PageInfo><Title>Paint</Title></PageInfo>
///   <Fields>
///     <StackPanel id="Coat">
///       <Color id="CoatColor" label="Color"/>
///     </StackPanel>
///   </Fields>
/// </qmarui>
/// ```
///
/// The name of an element is the kind of widget: `<Color>` creates a widget of the class "KZemUIWidgetColor".
/// If you pass a container, the new definition is connected to it as a source.
class ZEMSDK_API KZemUIImporter : public KZemImporter {
    KZEM_DECLARE_OBJECT(KZemUIImporter);

public:
    using KZemImporter::GetTypeName;  // Needed because private overloads hide the inherited functions.
    using KZemImporter::Import;

    /// Creates a definition that is named after the file, without the extension. Returns null if the file
    /// can't be read or doesn't contain a description.
    ///
    /// If the name without the extension is "DecalAppearanceUI" and `container` is a `KZemUIDefinition`, adds
    /// the title and the widgets to `container` instead, and returns it.
    KZemUIDefinition* ImportUIDefinitionFromXML(const char* fileName, KZemObject* container = nullptr);
    KZemUIDefinition* ImportUIDefinitionFromXML(_xmlNode* element, const char* name,
                                                KZemObject* container = nullptr);
    /// Adds the title and the widgets in an XML element to a definition. Returns false if the element doesn't
    /// contain a description.
    bool Read(_xmlNode* element, KZemUIDefinition& definition);
    /// Whether the element contains `<qmarui>`, and all widgets in it are of a registered kind.
    bool ValidateUIDefinition(_xmlNode* element);

private:
    kZemClassId FindWidgetClass(_xmlNode* element) const;
    KString GetId(_xmlNode* element) const;
    KString GetTypeName(_xmlNode* element) const;
    bool ValidatePageInfo(_xmlNode* element) const;
    bool ValidateWidgetProperties(_xmlNode* element) const;

    bool ValidateWidgets(_xmlNode* parent) const;
    void ConnectWidgets(_xmlNode* parentElement, KZemUIObject& parent);
    KZemUIDefinition* Import(_xmlNode* element, const char* name, KZemObject* container);
};

}  // namespace zemsdk_vq_infra
