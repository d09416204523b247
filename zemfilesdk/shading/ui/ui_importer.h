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
///       <Color id="CoatColor" label="Colour"/>
///     </StackPanel>
///   </Fields>
/// </qmarui>
/// ```
///
/// The element tells the kind of the widget. A container gets the new definition as a source.
class ZEMSDK_API KZemUIImporter : public KZemImporter {
    KZEM_DECLARE_OBJECT(KZemUIImporter);

public:
    using KZemImporter::GetTypeName;  // Otherwise the private functions below would hide these.
    using KZemImporter::Import;

    /// Named after the file. Null when the file can't be read or is no description.
    ///
    /// The file "DecalAppearanceUI" fills its container instead, when that is a definition.
    KZemUIDefinition* ImportUIDefinitionFromXML(const char* fileName, KZemObject* container = nullptr);
    KZemUIDefinition* ImportUIDefinitionFromXML(_xmlNode* element, const char* name,
                                                KZemObject* container = nullptr);
    /// Adds the page and its widgets to a definition. False when the element is no description.
    bool Read(_xmlNode* element, KZemUIDefinition& definition);
    /// Whether every widget is of a registered kind.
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
