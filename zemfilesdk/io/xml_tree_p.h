#pragma once

// What the sources of this folder that work on libxml2's tree share.

#include <climits>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include <libxml/entities.h>
#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/xml_silence_p.h"

namespace zemsdk_vq_infra::xml {

struct Freer {
    void operator()(xmlDoc* document) const { xmlFreeDoc(document); }
    void operator()(xmlChar* text) const { xmlFree(text); }
};

using Document = std::unique_ptr<xmlDoc, Freer>;
using Text = std::unique_ptr<xmlChar, Freer>;

inline const xmlChar* ToXml(const char* text)
{
    return reinterpret_cast<const xmlChar*>(text);
}

inline const char* FromXml(const xmlChar* text)
{
    return reinterpret_cast<const char*>(text);
}

/// Takes what the entities in and below a list of nodes stand for off the room; false once it is used up.
inline bool EntitiesFit(const xmlNode* node, bool isInEntity, int64_t& room)
{
    // Even an empty entity costs a pass over the text that it is added to.
    constexpr int kNodeCost = 256;
    for (; node; node = node->next) {
        const bool isReference = node->type == XML_ENTITY_REF_NODE;
        if (isReference || isInEntity) room -= kNodeCost + (isReference ? 0 : xmlStrlen(node->content));
        if (room < 0) return false;
        if (isReference) {
            const xmlEntity* entity = xmlGetDocEntity(node->doc, node->name);
            if (entity && !EntitiesFit(entity->children, true, room)) return false;
        } else if (node->type == XML_ELEMENT_NODE) {
            for (const xmlAttr* attribute = node->properties; attribute; attribute = attribute->next) {
                if (!EntitiesFit(attribute->children, isInEntity, room)) return false;
            }
            if (!EntitiesFit(node->children, isInEntity, room)) return false;
        }
    }
    return true;
}

/// Null unless the text is well formed. Nothing is fetched, and nothing is printed.
///
/// Null too when its own entities stand for more than 1 MiB: the parser leaves them unexpanded and so doesn't
/// notice a small text that grows to gigabytes as its values are read.
inline Document Parse(std::string_view text, int options = 0)
{
    if (text.empty() || text.size() > size_t(INT_MAX)) return nullptr;
    options |= XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const KXmlSilence silence;
    Document document(xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, options));
    int64_t room = 1 << 20;
    if (document && document->intSubset && !EntitiesFit(document->children, false, room)) return nullptr;
    return document;
}

/// Null without a document.
inline xmlNode* GetRoot(const Document& document)
{
    return document ? xmlDocGetRootElement(document.get()) : nullptr;
}

/// With regard to case.
inline bool IsNamed(const xmlNode* element, const char* name)
{
    return xmlStrEqual(element->name, ToXml(name));
}

/// The first child element of that name, or null.
inline xmlNode* FindChild(xmlNode* element, const char* name)
{
    xmlNode* child = xmlFirstElementChild(element);
    while (child && !IsNamed(child, name)) child = xmlNextElementSibling(child);
    return child;
}

inline std::optional<KString> GetAttribute(const xmlNode* element, const char* name)
{
    const Text value(xmlGetProp(element, ToXml(name)));
    if (!value) return std::nullopt;
    return KString(FromXml(value.get()));
}

/// All text inside the element.
inline KString GetContent(const xmlNode* element)
{
    return FromXml(Text(xmlNodeGetContent(element)).get());
}

/// The text that the element begins with; null when it begins with anything else.
inline const char* GetLeadingText(const xmlNode* element)
{
    const xmlNode* first = element->children;
    return first && first->type == XML_TEXT_NODE ? FromXml(first->content) : nullptr;
}

}  // namespace zemsdk_vq_infra::xml
