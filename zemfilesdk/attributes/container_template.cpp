#include "zemfilesdk/attributes/container_template.h"

#include <memory>

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/base/xml_file_p.h"
#include "zemfilesdk/base/xml_silence_p.h"
#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemContainerTemplate);

static bool IsElement(const xmlNode* node, const char* name)
{
    return node && node->type == XML_ELEMENT_NODE &&
           xmlStrEqual(node->name, reinterpret_cast<const xmlChar*>(name));
}

static bool StoreUnlessEmpty(KString& stored, const char* text)
{
    if (!text || !*text) return false;
    stored = text;
    return true;
}

KZemContainerTemplate::KZemContainerTemplate(KZemSdkManager& manager, const char* name)
    : KZemObject(manager, name), mTemplateName(name)
{
}

KZemContainerTemplate::~KZemContainerTemplate()
{
    xmlFreeDoc(TemplateDocument);
}

KString KZemContainerTemplate::GetTypeName() const
{
    return "ContainerTemplate";
}

bool KZemContainerTemplate::SetTemplateName(const char* name)
{
    return StoreUnlessEmpty(mTemplateName, name);
}

bool KZemContainerTemplate::SetTemplatePath(const char* path)
{
    return StoreUnlessEmpty(mTemplatePath, path);
}

void KZemContainerTemplate::ParseTemplateFile()
{
    xmlFreeDoc(TemplateDocument);
    TemplateDocument = nullptr;
    const KXmlSilence silence;
    TemplateDocument = KReadXmlFile(GetTemplatePath(), XML_PARSE_NOERROR | XML_PARSE_NOWARNING, nullptr);

    const xmlNode* root = xmlDocGetRootElement(TemplateDocument);
    if (!IsElement(root, "templates")) return;
    for (xmlNode* child = root->children; child; child = child->next) {
        if (IsElement(child, "template")) GetExtendTemplates(child);
    }
}

void KZemContainerTemplate::GetExtendTemplates(xmlNode* element)
{
    KArrayTemplate<KString> names;
    for (xmlNode* child = element->children; child; child = child->next) {
        if (IsElement(child, "extends")) names.Add(GetProperty(child, "template"));
    }
    if (names.GetCount() > 0) ExtendTemplates = names;
}

KString KZemContainerTemplate::GetContent(xmlNode* node)
{
    const std::unique_ptr<xmlChar, xmlFreeFunc> text(xmlNodeGetContent(node), xmlFree);
    return reinterpret_cast<const char*>(text.get());
}

KString KZemContainerTemplate::GetProperty(xmlNode* node, const char* name)
{
    return XmlHelper::getStringProp(node, name, "");
}

}  // namespace zemsdk_vq_infra
