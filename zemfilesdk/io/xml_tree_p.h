#pragma once

// Functions for the document tree of libxml2.

#include <climits>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/xml_file_p.h"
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

/// Parses a document. `options` combines values of `xmlParserOption`. Returns null if the document isn't
/// well-formed, or if its entities would expand to too much text. Never accesses the network, and prints no
/// errors.
inline Document Parse(std::string_view text, int options = 0)
{
    if (text.empty() || text.size() > size_t(INT_MAX)) return nullptr;
    options |= XML_PARSE_NONET | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    const KXmlSilence silence;
    Document document(xmlReadMemory(text.data(), int(text.size()), nullptr, nullptr, options));
    if (document && !KXmlEntitiesFit(*document)) return nullptr;
    return document;
}

/// Returns the root element, or null if `document` is null.
inline xmlNode* GetRoot(const Document& document)
{
    return document ? xmlDocGetRootElement(document.get()) : nullptr;
}

/// Whether the element has this name. The comparison is case-sensitive.
inline bool IsNamed(const xmlNode* element, const char* name)
{
    return xmlStrEqual(element->name, ToXml(name));
}

/// Returns the first child element with this name, or null if there is none.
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

/// Returns the text of the element, including that of nested elements.
inline KString GetContent(const xmlNode* element)
{
    return FromXml(Text(xmlNodeGetContent(element)).get());
}

/// Returns the text at the start of the element, or null if the element doesn't start with text.
inline const char* GetLeadingText(const xmlNode* element)
{
    const xmlNode* first = element->children;
    return first && first->type == XML_TEXT_NODE ? FromXml(first->content) : nullptr;
}

}  // namespace zemsdk_vq_infra::xml
