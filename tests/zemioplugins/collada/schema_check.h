#pragma once

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <memory>
#include <string>
#include <vector>

namespace zemsdk_vq_infra {

/// Finds elements and attributes of a Collada document with XPath, for example with
/// `FindAll("//geometry/@id")`.
class ColladaDocument {
public:
    /// Parses the document. If `text` isn't valid XML, the document has no elements.
    explicit ColladaDocument(std::string text)
    {
        // Rename the attribute `xmlns`, so that the elements have no namespace. Otherwise, XPath expressions
        // would need a prefix before each name.
        const size_t place = text.find(" xmlns=");
        if (place != std::string::npos) text.replace(place, 7, " space=");
        mDocument.reset(
            xmlReadMemory(text.data(), int(text.size()), "", nullptr, XML_PARSE_NONET | XML_PARSE_HUGE));
    }

    /// Returns null if the document has no elements.
    xmlNode* GetRoot() const { return xmlDocGetRootElement(mDocument.get()); }

    /// Returns the contents of the elements and attributes that match the expression.
    std::vector<std::string> FindAll(const std::string& path) const
    {
        std::vector<std::string> texts;
        if (!mDocument) return texts;
        const std::unique_ptr<xmlXPathContext, decltype(&xmlXPathFreeContext)> context(
            xmlXPathNewContext(mDocument.get()), &xmlXPathFreeContext);
        const std::unique_ptr<xmlXPathObject, decltype(&xmlXPathFreeObject)> found(
            xmlXPathEvalExpression(reinterpret_cast<const xmlChar*>(path.c_str()), context.get()),
            &xmlXPathFreeObject);
        for (int i = 0; found && found->nodesetval && i < found->nodesetval->nodeNr; ++i) {
            xmlChar* content = xmlNodeGetContent(found->nodesetval->nodeTab[i]);
            texts.emplace_back(reinterpret_cast<const char*>(content));
            xmlFree(content);
        }
        return texts;
    }

    /// Returns the content of the only match. Returns an empty string if there is no match, or more than one.
    std::string Find(const std::string& path) const
    {
        const std::vector<std::string> texts = FindAll(path);
        return texts.size() == 1 ? texts[0] : std::string();
    }

private:
    std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> mDocument{nullptr, &xmlFreeDoc};
};

/// Checks a file against the schema of Collada 1.4.1, which also requires unique ids, and searches for
/// references to missing ids. Returns the errors, or an empty string if there are none.
///
///     EXPECT_EQ(CheckCollada(folder / "scene.dae"), "");
std::string CheckCollada(const std::string& file);

}  // namespace zemsdk_vq_infra
