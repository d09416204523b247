#pragma once

#include <libxml/parser.h>
#include <libxml/xpath.h>

#include <cstdio>
#include <fstream>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "tests/temporary_folder.h"

namespace zemsdk_vq_infra {

/// A written document, to be asked with XPath: `FindAll("//geometry/@id")`.
class ColladaDocument {
public:
    /// Not parsed when it is no XML: it then has no elements.
    explicit ColladaDocument(std::string text)
    {
        // XPath would want a prefix before each name.
        const size_t place = text.find(" xmlns=");
        if (place != std::string::npos) text.replace(place, 7, " space=");
        mDocument.reset(
            xmlReadMemory(text.data(), int(text.size()), "", nullptr, XML_PARSE_NONET | XML_PARSE_HUGE));
    }

    /// Null without a document.
    xmlNode* GetRoot() const { return xmlDocGetRootElement(mDocument.get()); }

    /// The texts of the elements and attributes that the expression names.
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

    /// The one text of that kind; empty when there is none or another.
    std::string Find(const std::string& path) const
    {
        const std::vector<std::string> texts = FindAll(path);
        return texts.size() == 1 ? texts[0] : std::string();
    }

private:
    std::unique_ptr<xmlDoc, decltype(&xmlFreeDoc)> mDocument{nullptr, &xmlFreeDoc};
};

/// What is wrong with a document by the schema of Collada 1.4.1, which also wants ids to be distinct, and
/// references that lead nowhere. Empty when all is well.
///
///     EXPECT_EQ(CheckCollada(folder / "scene.dae"), "");
inline std::string CheckCollada(const std::string& file)
{
    const std::string schemas = "/usr/lib/python3/dist-packages/collada/resources/";
    const TemporaryFolder folder;
    const std::string catalog =
        folder.Write("catalog.xml", "<catalog xmlns='urn:oasis:names:tc:entity:xmlns:xml:catalog'>"
                                    "<system systemId='http://www.w3.org/2001/03/xml.xsd' uri='file://" +
                                        schemas + "xsd.xml'/></catalog>");
    const std::string command = "XML_CATALOG_FILES='" + catalog +
                                "' xmllint --huge --nonet --noout --schema '" + schemas +
                                "schema-1.4.1.xml' '" + file + "' 2>&1";
    std::string output;
    FILE* pipe = popen(command.c_str(), "r");
    if (!pipe) return "no xmllint";
    char piece[4096];
    while (const size_t size = std::fread(piece, 1, sizeof piece, pipe)) output.append(piece, size);
    std::string errors = pclose(pipe) == 0 ? "" : output;

    std::ifstream stream(file, std::ios::binary);
    const ColladaDocument document({std::istreambuf_iterator<char>(stream), {}});
    std::set<std::string> ids;
    for (const std::string& id : document.FindAll("//@id")) ids.insert("#" + id);
    for (const std::string& reference :
         document.FindAll("//@url | //@source | //instance_material/@target")) {
        if (ids.count(reference) == 0) errors += "nothing has the id of " + reference + "\n";
    }
    return errors;
}

}  // namespace zemsdk_vq_infra
