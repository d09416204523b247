#include "zemfilesdk/shading/ui/xliff.h"

#include <memory>
#include <string_view>

#include <libxml/parser.h>
#include <libxml/tree.h>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/base/xml_silence_p.h"
#include "zemfilesdk/shading/ui/localization_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kSourceLanguage[] = "eng";

const char* GetText(const xmlNode* element)
{
    const xmlNode* child = element->children;
    return child && child->type == XML_TEXT_NODE ? reinterpret_cast<const char*>(child->content) : nullptr;
}

/// Whether the text would change if a program removed white space at both ends, and replaced all other
/// sequences of white space with single spaces.
bool DependsOnWhiteSpace(std::string_view text)
{
    return text.find_first_of("\t\n\r") != text.npos || text.find("  ") != text.npos ||
           (!text.empty() && (text.front() == ' ' || text.back() == ' '));
}

struct KReader {
    static bool ReadElement(xmlNode* node, void* reader)
    {
        return node->type != XML_ELEMENT_NODE || static_cast<KReader*>(reader)->Read(node);
    }

    /// Reads an element. Returns whether its children should be read too.
    bool Read(xmlNode* element)
    {
        if (XmlHelper::isTag(element, "file")) {
            return KCompareNoCase(XmlHelper::getStringProp(element, "source-language", ""),
                                  kSourceLanguage) == 0 &&
                   IsLanguage(XmlHelper::getStringProp(element, "target-language", ""),
                              mLocalization.GetLocaleName());
        }
        if (XmlHelper::isTag(element, "trans-unit")) {
            mId = XmlHelper::getStringProp(element, "id", "");
            mSource = "";
        } else if (XmlHelper::isTag(element, "source")) {
            mSource = HasLanguage(element, kSourceLanguage) ? GetText(element) : nullptr;
        } else if (XmlHelper::isTag(element, "target")) {
            const char* text =
                HasLanguage(element, mLocalization.GetLocaleName()) ? GetText(element) : nullptr;
            if (text) mLocalization.AddLocalizedMessage(mId, mSource, text);
        }
        return true;
    }

    static bool IsLanguage(const char* language, const char* wanted)
    {
        return !*language || KCompareNoCase(language, wanted) == 0;
    }

    /// Whether the element is in the wanted language, according to its attribute "xml:lang". Returns true if
    /// the element doesn't have this attribute.
    static bool HasLanguage(xmlNode* element, const char* wanted)
    {
        xmlChar* language =
            xmlGetNsProp(element, reinterpret_cast<const xmlChar*>("lang"), XML_XML_NAMESPACE);
        const bool isWanted = !language || IsLanguage(reinterpret_cast<const char*>(language), wanted);
        xmlFree(language);
        return isWanted;
    }

    KZemLocalization& mLocalization;
    KString mId;
    KString mSource;
};

}  // namespace

KZemLocalization* LoadXLIFF(const char* localeName, const char* fileName)
{
    std::unique_ptr<KZemLocalization> localization(KZemLocalization::Create(localeName));
    return LoadXLIFF(localization.get(), fileName) ? localization.release() : nullptr;
}

bool LoadXLIFF(KZemLocalization* localization, const char* fileName)
{
    if (!localization || !FileExist(fileName)) return false;
    const KXmlSilence silence;
    // Read CDATA sections as normal text, because some tools put translations into them.
    xmlNode* root = XmlHelper::getFileRootNode(fileName, XML_PARSE_NOCDATA, nullptr);
    if (!root) return false;
    KReader reader{*localization, {}, {}};
    XmlHelper::recurseRead(root, KReader::ReadElement, &reader);
    XmlHelper::freeXmlDoc(root);
    return true;
}

bool SaveXLIFF(const KZemLocalization* localization, const char* fileName)
{
    if (!localization || !fileName || !*fileName) return false;
    const KXmlSilence silence;
    EasyXmlWriter writer;
    writer.StartElement("xliff");
    writer.AddAttr("version", "1.2");
    writer.AddAttr("xmlns", "urn:oasis:names:tc:xliff:document:1.2");
    writer.StartElement("file");
    writer.AddAttr("source-language", kSourceLanguage);
    const KString& language = localization->GetLocaleName();
    if (!language.IsEmpty()) writer.AddAttr("target-language", language);
    writer.AddAttr("datatype", "ZEM");
    writer.StartElement("body");
    for (const auto& [id, entry] : KZemLocalizationPrivate::Of(*localization).mEntries) {
        writer.StartElement("trans-unit");
        writer.AddAttr("id", entry.mId);
        // Without "xml:space", programs for translators can remove white space from the texts.
        if (DependsOnWhiteSpace(entry.mSource) || DependsOnWhiteSpace(entry.mTarget))
            writer.AddAttr("xml:space", "preserve");
        if (*entry.mSource) writer.WriteElement("source", entry.mSource);
        writer.WriteElement("target", entry.mTarget);
        writer.EndElement();
    }
    return writer.Save(fileName);
}

}  // namespace zemsdk_vq_infra
