/*
 * Builds a tree of widget definitions from an XML description. Importing a file parses it, creates
 * a definition or uses the container, and lets `Read` copy the title and walk through the fields
 * recursively. Validation walks through the same structure but creates nothing. The import
 * functions don't call it, so a caller that wants to reject unknown elements has to validate
 * first.
 */
#include "zemfilesdk/shading/ui/ui_importer.h"

#include <algorithm>
#include <string>

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/base/xml_silence_p.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/shading/ui/ui_definition.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemUIImporter);

namespace {

constexpr size_t kMaxNameLength = 2047;

const char* GetText(const xmlChar* text)
{
    return reinterpret_cast<const char*>(text);
}

xmlNode* FindFields(xmlNode* element)
{
    return XmlHelper::findFirstChild(XmlHelper::findFirstNode(element, "qmarui"), "Fields");
}

/// Returns "parentName::id". Shortens a name that is too long, without splitting a UTF-8 character.
std::string GetWidgetName(const char* parentName, const char* id)
{
    std::string name = std::string(parentName) + "::" + id;
    // If the cut falls inside a character, `end` moves back to its first byte, so the whole
    // character is dropped. For a three-byte character at 2046 to 2048, `end` goes from 2047 to
    // 2046. If the name is short enough, `end` equals its size and the loop doesn't run.
    size_t end = std::min(name.size(), kMaxNameLength);
    while (end < name.size() && end > 0 && (name[end] & 0xC0) == 0x80) --end;
    name.resize(end);
    return name;
}

}  // namespace

KZemUIImporter::KZemUIImporter(KZemSdkManager& manager, const char* name) : KZemImporter(manager, name) {}

KZemUIImporter::~KZemUIImporter() = default;

KZemUIDefinition* KZemUIImporter::ImportUIDefinitionFromXML(const char* fileName, KZemObject* container)
{
    const KXmlSilence silence;
    xmlNode* root = XmlHelper::getFileRootNode(fileName, XML_PARSE_NOBLANKS, nullptr);
    if (!root) return nullptr;
    const KString name = ExtractFileName(fileName, false);
    auto* definition = name == "DecalAppearanceUI" ? KZemCheckedCast<KZemUIDefinition>(container) : nullptr;
    if (!definition) {
        definition = Import(root, name, container);
    } else if (!Read(root, *definition)) {
        // The container belongs to the caller, so a failed read destroys nothing here, unlike in
        // `Import`.
        definition = nullptr;
    }
    // The document can be freed only now, because reading uses pointers into its tree. Both
    // branches have to reach this line.
    XmlHelper::freeXmlDoc(root);
    return definition;
}

KZemUIDefinition* KZemUIImporter::ImportUIDefinitionFromXML(xmlNode* element, const char* name,
                                                            KZemObject* container)
{
    return element && name ? Import(element, ExtractFileName(name, false), container) : nullptr;
}

KZemUIDefinition* KZemUIImporter::Import(xmlNode* element, const char* name, KZemObject* container)
{
    // The definition is created in the manager of the container, if there is one, because the two
    // are connected afterwards.
    KZemUIDefinition* definition =
        KZemUIDefinition::Create(container ? container->GetZemSdkManager() : GetZemSdkManager(), name);
    if (definition && !Read(element, *definition)) {
        definition->Destroy();
        return nullptr;
    }
    // Connecting comes last, so that a definition that couldn't be read is never attached to the
    // container.
    if (definition && container) container->ConnectSrcObject(definition);
    return definition;
}

bool KZemUIImporter::Read(xmlNode* element, KZemUIDefinition& definition)
{
    xmlNode* page = XmlHelper::findFirstChild(XmlHelper::findFirstNode(element, "qmarui"), "PageInfo");
    if (const xmlNode* title = XmlHelper::findFirstChild(page, "Title")) {
        const xmlNode* text = title->children;
        // Only the first child node of the title counts. An empty title sets an empty attribute,
        // whereas a missing one leaves the attribute as it was.
        const bool isText = text && (text->type == XML_TEXT_NODE || text->type == XML_CDATA_SECTION_NODE);
        definition.SetAttribute("Title", KString(isText ? GetText(text->content) : "").UnPad(KString::eBoth));
    }
    xmlNode* fields = FindFields(element);
    if (fields) ConnectWidgets(fields, definition);
    // Either part is enough. Only an element with neither counts as a failure.
    return page || fields;
}

void KZemUIImporter::ConnectWidgets(xmlNode* parentElement, KZemUIObject& parent)
{
    for (xmlNode* element = xmlFirstElementChild(parentElement); element;
         element = xmlNextElementSibling(element)) {
        const kZemClassId kind = FindWidgetClass(element);
        // An element of an unknown kind becomes a plain `KZemUIWidgetDefinition`, so its
        // attributes and children are kept. Names build on the parent: "CoatColor" within
        // "Paint::Coat" becomes "Paint::Coat::CoatColor".
        auto* widget = KZemObjectBinding<KZemUIWidgetDefinition>::Keep(
            GetZemSdkManager()->CreateClass(kind ? kind : KZemUIWidgetDefinition::ClassId,
                                            GetWidgetName(parent.GetName(), GetId(element)).c_str()));
        // Without a widget there is no parent for the nested elements, so they are skipped too.
        if (!widget) continue;
        parent.ConnectSrcObject(widget);
        for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
            const char* name = GetText(attribute->name);
            // Copies all attributes as strings, including "id" and those that the widget class
            // doesn't know.
            widget->SetAttribute(name, XmlHelper::getStringProp(element, name, ""));
        }
        ConnectWidgets(element, *widget);
    }
}

kZemClassId KZemUIImporter::FindWidgetClass(xmlNode* element) const
{
    const kZemClassId kind = GetZemSdkManager()->FindClass("KZemUIWidget" + GetTypeName(element));
    // A registered class that doesn't derive from the widget definition is treated like an unknown
    // name.
    return kind.Is(KZemUIWidgetDefinition::ClassId) ? kind : kZemClassId();
}

bool KZemUIImporter::ValidateUIDefinition(xmlNode* element)
{
    xmlNode* description = XmlHelper::findFirstNode(element, "qmarui");
    return description && ValidatePageInfo(XmlHelper::findFirstChild(description, "PageInfo")) &&
           ValidateWidgets(FindFields(element));
}

bool KZemUIImporter::ValidateWidgets(xmlNode* parent) const
{
    xmlNode* element = parent ? xmlFirstElementChild(parent) : nullptr;
    while (element && FindWidgetClass(element) && ValidateWidgetProperties(element) &&
           ValidateWidgets(element)) {
        element = xmlNextElementSibling(element);
    }
    // The loop stops at the first element that fails, so `element` is null only if all have
    // passed. A missing or empty parent is therefore valid.
    return !element;
}

KString KZemUIImporter::GetId(xmlNode* element) const
{
    return XmlHelper::getStringProp(element, "id", "");
}

KString KZemUIImporter::GetTypeName(xmlNode* element) const
{
    return GetText(element->name);
}

bool KZemUIImporter::ValidatePageInfo(xmlNode*) const
{
    // The result is true for null as well, so a description without `<PageInfo>` can be valid.
    return true;
}

bool KZemUIImporter::ValidateWidgetProperties(xmlNode*) const
{
    return true;
}

}  // namespace zemsdk_vq_infra
