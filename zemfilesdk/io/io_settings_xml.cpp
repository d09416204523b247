// Reads and saves settings as XML, in files and in the registry. Also finds the user's documents folder and
// language.

#include <algorithm>
#include <climits>
#include <cmath>
#include <new>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/registry.h"
#include "zemfilesdk/base/system_path_p.h"
#include "zemfilesdk/base/xml.h"
#include "zemfilesdk/io/io_settings.h"
#include "zemfilesdk/io/settings_lock_p.h"
#include "zemfilesdk/io/xml_tree_p.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

namespace {

using Flags = ZemPropertyFlags;
using Attributes = std::vector<std::pair<std::string, KString>>;

constexpr char kEnglishLabel[] = "lbENU";
constexpr int kMaxRegistryValue = 0xA00000;
/// Makes `KTime::GetTimeString` include frames, and mark an incomplete frame with `*`.
constexpr int kTimeInfo = 5;
constexpr size_t kTimeTextSize = 32;
/// A matrix consists of 16 doubles, more than any other type.
constexpr int kMaxDoubles = 16;

bool Always(const KZemProperty&)
{
    return true;
}

bool IsBool(const KZemProperty& option)
{
    return KString(option.GetPropertyDataType().GetName()) == "Bool";
}

bool IsGroup(const KZemProperty& option)
{
    return option.GetFlag(Flags::eFlagUIG);
}

bool IsExpandable(const KZemProperty& option)
{
    return IsGroup(option) || option.GetFlag(Flags::eFlagUIBG);
}

/// The XML attributes for flags, in the order in which they are written.
const struct {
    const char* name;
    Flags::eZemPropertyFlags flag;
    bool (*isWritten)(const KZemProperty& option);
} kFlagAttributes[] = {
    {"UIH", Flags::eFlagUIH, Always},       {"UID", Flags::eFlagUID, Always},
    {"UIG", Flags::eFlagUIG, Always},       {"UIBG", Flags::eFlagUIBG, IsBool},
    {"UIX", Flags::eFlagUIX, IsExpandable}, {"UIP", Flags::eFlagUIP, IsGroup},
};

/// The registry subkey for each `ZEMUILANGUAGE`.
const char* const kLanguageKeys[eLanguageCount] = {
    "\\BRIX-1:409", "\\BRIX-1:407", "\\BRIX-1:40C", "\\BRIX-1:411", "\\BRIX-1:412", "\\BRIX-1:804",
};

std::string GetItemAttribute(int index)
{
    return "enumItem_" + std::to_string(index);
}

/// Returns the path of a file in the user's documents folder. If this folder is unknown, returns an empty
/// string, because the rest of the path alone would lead to the root folder.
KString GetDocumentsFile(const char* subFolder, const char* fileName)
{
    const KString folder = KZemIOSettings::GetUserMyDocumentDir();
    return folder.IsEmpty() ? folder : folder + subFolder + "//" + fileName;
}

// Writing XML.

KString IntegerText(double value)
{
    const double limited = std::isnan(value) ? 0 : std::clamp<double>(value, INT_MIN, INT_MAX);
    return std::to_string(int(limited)).c_str();
}

KString NumberText(double value)
{
    return FormatShortest(value).c_str();
}

void AddNumber(Attributes& attributes, const KZemProperty& option, double value, KString (*toText)(double))
{
    attributes.emplace_back("v", toText(value));
    if (option.HasMinLimit()) attributes.emplace_back("min", toText(option.GetMinLimit()));
    if (option.HasMaxLimit()) attributes.emplace_back("max", toText(option.GetMaxLimit()));
}

void AddEnum(Attributes& attributes, const KZemProperty& option, int selected)
{
    const int count = option.GetEnumCount();
    if (selected >= 0) {
        attributes.emplace_back("enumSelected", selected < count ? option.GetEnumValue(selected) : "");
        attributes.emplace_back("v", IntegerText(selected));
    }
    for (int i = 0; i < count; ++i) attributes.emplace_back(GetItemAttribute(i), option.GetEnumValue(i));
}

/// Whether options of this type only display information, so that there is no value to save.
bool IsForShow(const KString& type)
{
    return type == "Presets" || type == "Statistics" || type == "Units";
}

/// Returns how many doubles a value of this type consists of, or 0 if it doesn't consist of doubles.
int GetDoubleCount(EZemType type)
{
    switch (type) {
        case eZemDouble:
            return 1;
        case eZemVector2:
            return 2;
        case eZemVector3:
            return 3;
        case eZemVector4:
            return 4;
        case eZemMatrix:
            return kMaxDoubles;
        default:
            return 0;
    }
}

/// Returns the value as text that `ReadText` can convert back. Returns nothing for types that have no such
/// text, such as binary data.
std::optional<KString> GetValueText(const KZemProperty& option)
{
    const EZemType type = option.GetPropertyDataType().GetType();
    if (const int count = GetDoubleCount(type)) {
        double numbers[kMaxDoubles] = {};
        option.Get(numbers, type);
        std::string text = FormatShortest(numbers[0]);
        for (int i = 1; i < count; ++i) text += ',' + FormatShortest(numbers[i]);
        return text.c_str();
    }
    switch (type) {
        case eZemHalfFloat:
        case eZemFloat: {
            float number = 0;
            option.Get(&number, eZemFloat);
            return FormatShortest(number).c_str();
        }
        case eZemByte:
        case eZemUByte:
        case eZemShort:
        case eZemUShort:
        case eZemInteger:
        case eZemUInteger:
        case eZemLongLong:
        case eZemULongLong:
        case eZemBool:
        case eZemString:
        case eZemDateTime:
        case eZemURI: {
            KString text;
            option.Get(&text, eZemString);
            return text;
        }
        default:
            return {};
    }
}

/// Adds the type and the value of an option to `attributes`. Returns false if the value can't be written as
/// text.
bool AddValue(Attributes& attributes, const KZemProperty& option)
{
    const KString type = option.GetPropertyDataType().GetName();
    attributes.emplace_back("dt", type);
    if (bool flag = false; type == "Bool" && option.Get(&flag, eZemBool)) {
        attributes.emplace_back("v", flag ? "1" : "0");
    } else if (int whole = 0; type == "Integer" && option.Get(&whole, eZemInteger)) {
        AddNumber(attributes, option, whole, IntegerText);
    } else if (double number = 0; type == "Number" && option.Get(&number, eZemDouble)) {
        AddNumber(attributes, option, number, NumberText);
    } else if (KTime time; type == "Time" && option.Get(&time, eZemTime)) {
        char buffer[kTimeTextSize];
        attributes.emplace_back("v", time.GetTimeString(buffer, kTimeInfo));
    } else if (KString text; (type == "KString" || type == "Warning") && option.Get(&text, eZemString)) {
        attributes.emplace_back("v", text);
    } else if (int selected = 0; type == "Enum" && option.Get(&selected, eZemEnum)) {
        AddEnum(attributes, option, selected);
    } else if (!IsForShow(type) && option.GetPropertyDataType().GetType() != eZemNone) {
        const std::optional<KString> other = GetValueText(option);
        if (!other) return false;
        attributes.emplace_back("v", *other);
    }
    return true;
}

/// Converts the document to text. Returns an empty string if there isn't enough memory.
std::string Serialise(xmlDoc* document, bool indent)
{
    const int oldIndent = std::exchange(xmlIndentTreeOutput, 1);
    xmlChar* content = nullptr;
    int size = 0;
    xmlDocDumpFormatMemoryEnc(document, &content, &size, "utf-8", indent);
    xmlIndentTreeOutput = oldIndent;
    const xml::Text owner(content);
    return content ? std::string(xml::FromXml(content), size_t(size)) : std::string();
}

/// Whether the document may replace the options that have been saved earlier. Returns false if XML doesn't
/// allow the name of the topmost option: the document is then empty, and the saved options would be lost.
bool IsWorthStoring(const xml::Document& document, bool isComplete)
{
    return document && (isComplete || xml::GetRoot(document));
}

// Reading XML.

xml::Document ParseSettings(std::string_view text)
{
    // Lift the parser's size limits, since saved strings can be very long. But these limits also protect
    // against entities that expand to huge texts. So lift them only if the text declares no entities. Check
    // the encoding too: in UTF-16, for example, the search for `<!` would miss the declarations.
    constexpr std::string_view kDeclaration = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
    const bool isPlain = text.substr(0, kDeclaration.size()) == kDeclaration && text.find("<!") == text.npos;
    return xml::Parse(text, isPlain ? XML_PARSE_HUGE : 0);
}

/// Returns the name of an element with its namespace prefix, as in "a:b". The name of an option can contain a
/// colon, which the parser treats as the end of a prefix.
KString GetQualifiedName(const xmlNode* element)
{
    const char* name = xml::FromXml(element->name);
    if (!element->ns || !element->ns->prefix) return name;
    return KString(xml::FromXml(element->ns->prefix)) + ":" + name;
}

int ParseInteger(const char* text)
{
    return int(std::clamp<int64_t>(ParseInt64(text), INT_MIN, INT_MAX));
}

void ReadLabel(const xmlNode* element, PropInfo* info)
{
    const auto label = xml::GetAttribute(element, kEnglishLabel);
    if (info && label) info->mLabels.SetStringAt(eLanguageEnglish, *label);
}

template <typename Parse>
void ReadNumber(const xmlNode* element, KZemProperty& option, const char* text, EZemType type, Parse parse)
{
    const auto value = parse(text);
    option.Set(&value, type);
    if (const auto limit = xml::GetAttribute(element, "min")) option.SetMinLimit(parse(*limit));
    if (const auto limit = xml::GetAttribute(element, "max")) option.SetMaxLimit(parse(*limit));
}

void ReadEnum(const KZemIOSettings& settings, const xmlNode* element, KZemProperty& option, const char* text)
{
    for (int i = 0; const auto item = xml::GetAttribute(element, GetItemAttribute(i).c_str()); ++i) {
        if (!settings.IsEnumExist(option, *item)) option.AddEnumValue(*item);
    }
    // Prefer the name of the selected item to its index: the order of the items might have changed since the
    // file was saved.
    const auto selected = xml::GetAttribute(element, "enumSelected");
    int index = selected ? settings.GetEnumIndex(option, *selected, false) : -1;
    if (index < 0) index = std::max(ParseInteger(text), -1);
    option.Set(&index, eZemEnum);
}

/// Sets the option to a value that `GetValueText` has written. Does nothing if the text has too few numbers
/// for the type.
void ReadText(KZemProperty& option, const KString& text)
{
    const EZemType type = option.GetPropertyDataType().GetType();
    const bool isFloat = type == eZemFloat || type == eZemHalfFloat;
    const int count = isFloat ? 1 : GetDoubleCount(type);
    if (count == 0 || type == eZemDouble) {
        option.Set(&text, eZemString);
        return;
    }
    double numbers[kMaxDoubles] = {};
    const char* place = text.Buffer();
    for (int i = 0; i < count; ++i) {
        const char* end = place;
        numbers[i] = ParseDouble(place, &end);
        if (end == place || (i + 1 < count && *end != ',')) return;
        place = end + 1;
    }
    option.Set(numbers, isFloat ? eZemDouble : type);
}

void ReadValue(const KZemIOSettings& settings, const xmlNode* element, KZemProperty& option)
{
    const auto text = xml::GetAttribute(element, "v");
    if (!text) return;
    const KString type = xml::GetAttribute(element, "dt").value_or("");
    if (type == "Bool") {
        const bool value = *text == "1";
        option.Set(&value, eZemBool);
    } else if (type == "Integer") {
        ReadNumber(element, option, *text, eZemInteger, ParseInteger);
    } else if (type == "Number") {
        ReadNumber(element, option, *text, eZemDouble,
                   [](const char* number) { return ParseDouble(number); });
    } else if (type == "Time") {
        KTime time(0);
        time.SetTimeString(*text);
        option.Set(&time, eZemTime);
    } else if (type == "Enum") {
        ReadEnum(settings, element, option, *text);
    } else if (!IsForShow(type)) {
        ReadText(option, *text);
    }
}

}  // namespace

// Saving settings.

bool KZemIOSettings::WriteXMLFile(const char* fileName)
try {
    return WriteOptionToFile(GetRootProperty(), fileName);
} catch (const std::bad_alloc&) {
    return false;
}

bool KZemIOSettings::WriteXmlPropToFile(const char* fileName, const char* path)
{
    return WriteOptionToFile(GetProperty(path), fileName);
}

bool KZemIOSettings::WriteXmlPropToMyDocument(const char* subFolder, const char* fileName, const char* path)
{
    return WriteXmlPropToFile(GetDocumentsFile(subFolder, fileName), path);
}

bool KZemIOSettings::WriteXmlPropToRegistry(const char* subKey, const char* valueName, const char* path,
                                            const char* rootKey)
{
    const KZemProperty option = GetProperty(path);
    const xml::Document document(xmlNewDoc(xml::ToXml("1.0")));
    if (!option.IsValid() || !document) return false;
    bool isComplete = true;
    AddXMLProp(document.get(), nullptr, option, isComplete);
    return IsWorthStoring(document, isComplete) &&
           WriteXmlDocToRegistry(document.get(), subKey, valueName, rootKey) && isComplete;
}

bool KZemIOSettings::WriteOptionToFile(const KZemProperty& option, const char* fileName) const
{
    const xml::Document document(xmlNewDoc(xml::ToXml("1.0")));
    if (!option.IsValid() || !document || !fileName || !*fileName) return false;
    bool isComplete = true;
    AddXMLProp(document.get(), nullptr, option, isComplete);
    if (!IsWorthStoring(document, isComplete)) return false;
    const std::string text = Serialise(document.get(), true);
    return !text.empty() && platform::ReplaceFile(fileName, text) && isComplete;
}

bool KZemIOSettings::WriteXmlDocToRegistry(xmlDoc* document, const char* subKey, const char* valueName,
                                           const char* rootKey)
{
    const std::string text = Serialise(document, false);
    KRegistry registry;
    return !text.empty() && registry.Connect(rootKey, "", false, true, false) &&
           registry.WriteString(subKey, valueName, text.c_str());
}

void KZemIOSettings::AddXMLProp(xmlDoc* document, xmlNode* parent, const KZemProperty& option,
                                bool& isComplete) const
{
    const KZemSettingsLock lock(KZemSettingsMutex());
    xmlNode* element = option.GetFlag(Flags::eFlagNotSaved) ? nullptr : GetXMLNode(option, isComplete);
    if (!element) return;
    if (parent) {
        xmlAddChild(parent, element);
    } else {
        xmlDocSetRootElement(document, element);
    }
    for (KZemProperty child = option.GetChild(); child.IsValid(); child = child.GetSibling()) {
        AddXMLProp(document, element, child, isComplete);
    }
}

xmlNode* KZemIOSettings::GetXMLNode(const KZemProperty& option, bool& isComplete) const
{
    Attributes attributes;
    for (const auto& row : kFlagAttributes) {
        if (row.isWritten(option)) attributes.emplace_back(row.name, option.GetFlag(row.flag) ? "1" : "0");
    }
    const PropInfo* info = GetPropInfo(option);
    attributes.emplace_back(kEnglishLabel,
                            info ? KString(info->mLabels.GetStringAt(eLanguageEnglish)) : option.GetLabel());
    if (!IsGroup(option)) isComplete &= AddValue(attributes, option);

    const KString name = option.GetName();
    xmlNode* element = IsXmlName(name) ? xmlNewNode(nullptr, xml::ToXml(name)) : nullptr;
    isComplete &= element != nullptr;
    for (const auto& [key, value] : attributes)
        isComplete &= AddAttributeToXmlNode(element, key.c_str(), value);
    return element;
}

// Restoring settings.

bool KZemIOSettings::ReadXMLFile(const char* fileName)
try {
    std::string text;
    if (!fileName || !platform::ReadFile(fileName, text)) return false;
    const xml::Document document = ParseSettings(text);
    xmlNode* root = xml::GetRoot(document);
    if (!root) return false;
    const KZemProperty option = GetProperty(GetQualifiedName(root));
    if (!option.IsValid()) return true;
    ReadLabel(root, GetPropInfo(option));
    for (xmlNode* child = root->children; child; child = child->next) CreatePropRecursive(child, option);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

bool KZemIOSettings::ReadXmlPropFromMyDocument(const char* subFolder, const char* fileName)
{
    return ReadXMLFile(GetDocumentsFile(subFolder, fileName));
}

bool KZemIOSettings::ReadXmlPropFromRegistry(const char* subKey, const char* valueName, const char* rootKey)
{
    const xml::Document document(ReadXmlDocFromRegistry(subKey, valueName, rootKey));
    xmlNode* root = xml::GetRoot(document);
    if (!root) return false;
    const KZemProperty option = GetProperty(GetQualifiedName(root));
    for (xmlNode* child = root->children; child; child = child->next) CreatePropRecursive(child, option);
    return true;
}

xmlDoc* KZemIOSettings::ReadXmlDocFromRegistry(const char* subKey, const char* valueName, const char* rootKey)
{
    KRegistry registry;
    if (!registry.Connect(rootKey, "", false, true, false)) return nullptr;
    std::vector<char> buffer(kMaxRegistryValue);
    KString text;
    registry.ReadLargeString(subKey, valueName, "", buffer.data(), kMaxRegistryValue, text);
    return ParseSettings(text.Buffer()).release();
}

void KZemIOSettings::CreatePropRecursive(xmlNode* element, const KZemProperty& parent)
{
    if (element->type != XML_ELEMENT_NODE) return;
    // Skip elements that don't match an option. This also limits the depth of the recursion, however deeply
    // the elements of the file are nested.
    KZemProperty option = GetProperty(parent, GetQualifiedName(element));
    if (!option.IsValid()) return;
    ReadLabel(element, GetPropInfo(option));
    for (const auto& row : kFlagAttributes) {
        if (const auto value = xml::GetAttribute(element, row.name))
            option.ModifyFlag(row.flag, *value == "1");
    }
    ReadValue(*this, element, option);
    for (xmlNode* child = element->children; child; child = child->next) CreatePropRecursive(child, option);
}

// The user's documents folder and language.

KString KZemIOSettings::GetUserMyDocumentDir()
{
    return KFromSystemPath(platform::GetUserDocumentsFolder());
}

ZEMUILANGUAGE KZemIOSettings::Get_Brix_Runtime_Language(const char* keyPath) const
{
    KRegistryConnection connection;
    if (!connection.Connect(platform::RegistryRoot::kLocalMachine, nullptr, false)) return eLanguageEnglish;
    for (int language = 0; language < eLanguageCount; ++language) {
        if (connection.OpenKey(KString(keyPath) + kLanguageKeys[language], platform::kRegistryRead)) {
            return ZEMUILANGUAGE(language);
        }
    }
    return eLanguageEnglish;
}

// Access to single XML nodes.

bool KZemIOSettings::AddAttributeToXmlNode(xmlNode* node, const char* name, const char* value)
{
    return node && IsXmlName(name) && IsXmlText(value) &&
           xmlNewProp(node, xml::ToXml(name), xml::ToXml(value));
}

xmlNode* KZemIOSettings::AddChildXmlNode(xmlNode* node, const char* name, const char* text)
{
    if (!node || !IsXmlName(name) || !IsXmlText(text)) return nullptr;
    return xmlNewTextChild(node, nullptr, xml::ToXml(name), xml::ToXml(text));
}

KString* KZemIOSettings::GetAttributeFromXmlNode(xmlNode* node, const char* name)
{
    const auto value = node && IsXmlName(name) ? xml::GetAttribute(node, name) : std::nullopt;
    return value ? new KString(*value) : nullptr;
}

xmlNode* KZemIOSettings::GetChildXmlNode(xmlNode* node, const char* name)
{
    return node && IsXmlName(name) ? xml::FindChild(node, name) : nullptr;
}

KString* KZemIOSettings::GetInnerTextXmlNode(xmlNode* node)
{
    const char* text = node ? xml::GetLeadingText(node) : nullptr;
    return text ? new KString(text) : nullptr;
}

}  // namespace zemsdk_vq_infra
