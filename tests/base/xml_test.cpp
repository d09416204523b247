#include "zemfilesdk/base/xml.h"

#include <cfloat>
#include <cstdlib>

#include <libxml/parser.h>
#include <libxml/tree.h>
#include <zlib.h>

#include "tests/system/disk_limit.h"
#include "tests/system/http_server.h"
#include "tests/system/special_files.h"
#include "tests/system/standard_input.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

namespace {

/// Parses an XML document and provides its root element. The destructor frees the document.
class Parsed {
public:
    explicit Parsed(const char* text) : mRoot(XmlHelper::getBufferRootNode(text, 0, nullptr)) {}
    ~Parsed() { XmlHelper::freeXmlDoc(mRoot); }
    operator xmlNode*() const { return mRoot; }

private:
    xmlNode* mRoot;
};

/// Appends the name of `node` to `names`. Returns false if the name is "closed".
bool AppendName(xmlNode* node, void* names)
{
    *static_cast<std::string*>(names) += std::string(reinterpret_cast<const char*>(node->name)) + " ";
    return !XmlHelper::isTag(node, "closed");
}

}  // namespace

TEST(XmlWriter, SaveWritesUtf8AndEscapesSpecialCharacters)
{
    const TemporaryFolder folder;
    EasyXmlWriter writer;
    EXPECT_TRUE(writer.StartElement("a"));
    EXPECT_TRUE(writer.AddAttr("xml:lang", "x"));
    // The new value replaces "x".
    EXPECT_TRUE(writer.AddAttr("xml:lang", "<\"1\" & \xC3\xA9\n>"));
    EXPECT_TRUE(writer.WriteElement("b", "1 < 2 & &lt; \xC3\xA9 \xF0\x9F\x98\x80"));
    // This text is Latin-1, and is converted to UTF-8. Write it twice, because the first element must not
    // affect the second.
    EXPECT_TRUE(writer.WriteElement("latin", "\xE9t\xE9"));
    EXPECT_TRUE(writer.WriteElement("latin", "\xE9t\xE9"));
    EXPECT_TRUE(writer.StartElement("c"));
    EXPECT_TRUE(writer.WriteContent("<text>"));
    EXPECT_TRUE(writer.EndElement());
    EXPECT_TRUE(writer.EndElement());
    // All elements are closed now, so this becomes a child of the root.
    EXPECT_TRUE(writer.WriteElement("late", nullptr));
    // "%41" is a part of the file name. It must not be decoded to "A".
    ASSERT_TRUE(writer.Save((folder.Path() + "\\%41 x.xml").c_str()));
    EXPECT_EQ(folder.Read("%41 x.xml"), "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n"
                                        "<a xml:lang=\"&lt;&quot;1&quot; &amp; \xC3\xA9&#10;&gt;\">\n"
                                        "  <b>1 &lt; 2 &amp; &amp;lt; \xC3\xA9 \xF0\x9F\x98\x80</b>\n"
                                        "  <latin>\xC3\xA9t\xC3\xA9</latin>\n"
                                        "  <latin>\xC3\xA9t\xC3\xA9</latin>\n"
                                        "  <c>&lt;text&gt;</c>\n"
                                        "  <late/>\n"
                                        "</a>\n");
    // Reading the file returns the original value. "xml:" is a namespace, and not part of the attribute's
    // name.
    xmlNode* root = XmlHelper::getFileRootNode((folder.Path() + "\\%41 x.xml").c_str(), 0, nullptr);
    EXPECT_STREQ(XmlHelper::getStringProp(root, "lang", ""), "<\"1\" & \xC3\xA9\n>");
    XmlHelper::freeXmlDoc(root);
}

TEST(XmlWriter, InvalidInputMakesAllFurtherCallsFail)
{
    // After a call has failed, the document is incomplete. So all further calls fail too, and `Save` writes
    // no file.
    const TemporaryFolder folder;
    using Step = bool (*)(EasyXmlWriter&);
    // The strings with "\x" are invalid UTF-8, or contain characters that XML doesn't allow. For example,
    // "\xE2\x82" is a character whose last byte is missing, and "\xC1\x81" is an "A" with an unnecessary
    // second byte.
    const struct {
        const char* name;
        Step step;
    } cases[] = {
        {"too many ends", [](EasyXmlWriter& w) { return w.EndElement() && w.EndElement(); }},
        {"element name", [](EasyXmlWriter& w) { return w.StartElement("a b"); }},
        {"no name", [](EasyXmlWriter& w) { return w.WriteElement(nullptr, "x"); }},
        {"attribute name", [](EasyXmlWriter& w) { return w.AddAttr("<", "x"); }},
        {"no UTF-8", [](EasyXmlWriter& w) { return w.AddAttr("x", "caf\xE9"); }},
        {"control character", [](EasyXmlWriter& w) { return w.WriteContent("a\x01"); }},
        {"control character in a long text",
         [](EasyXmlWriter& w) { return w.WriteContent("1.000000 2.000000\n3.000000 \x1F.000000 5.000000"); }},
        {"surrogate", [](EasyXmlWriter& w) { return w.WriteContent("\xED\xA0\x80"); }},
        {"overlong", [](EasyXmlWriter& w) { return w.WriteContent("\xC1\x81"); }},
        {"character without its first byte", [](EasyXmlWriter& w) { return w.WriteContent("\x82\x80"); }},
        {"element name no UTF-8", [](EasyXmlWriter& w) { return w.StartElement("caf\xE9"); }},
        {"attribute name no UTF-8", [](EasyXmlWriter& w) { return w.AddAttr("caf\xE9", "x"); }},
        {"incomplete character", [](EasyXmlWriter& w) { return w.WriteContent("\xE2\x82"); }},
        {"noncharacter U+FFFF", [](EasyXmlWriter& w) { return w.AddAttr("x", "\xEF\xBF\xBF"); }},
    };
    for (const auto& c : cases) {
        EasyXmlWriter writer;
        EXPECT_TRUE(writer.StartElement("root"));
        EXPECT_FALSE(c.step(writer)) << c.name;
        EXPECT_FALSE(writer.IsGood()) << c.name;
        EXPECT_FALSE(writer.WriteElement("x", "")) << c.name;
        EXPECT_FALSE(writer.Save((folder / "x.xml").c_str())) << c.name;
    }
    EXPECT_FALSE(EasyXmlWriter().Save((folder / "x.xml").c_str())) << "there is no root";
    EXPECT_FALSE(folder.Has("x.xml"));
}

TEST(XmlWriter, SaveKeepsOldFileIfDiskIsFull)
{
    const TemporaryFolder folder;
    const std::string name = folder.Write("x.xml", "<old/>");
    EasyXmlWriter writer;
    EXPECT_TRUE(writer.WriteElement("a", std::string(10000, 'x').c_str()));
    {
        // Files can't grow beyond 4096 bytes.
        const DiskLimit limit(4096);
        EXPECT_FALSE(writer.Save(name.c_str()));
    }
    EXPECT_EQ(folder.Read("x.xml"), "<old/>");
}

TEST(XmlHelper, GetFileRootNodePrintsNameOfMissingOrInvalidFile)
{
    const TemporaryFolder folder;
    for (const std::string& name : {folder / "missing.xml", folder.Write("bad.xml", "<a><b></a>")}) {
        testing::internal::CaptureStdout();
        EXPECT_EQ(XmlHelper::getFileRootNode(name.c_str(), XML_PARSE_NOERROR, nullptr), nullptr);
        EXPECT_EQ(testing::internal::GetCapturedStdout(), "Error: Cannot read file " + name + "\n");
    }
    // Parsing an invalid string also returns null.
    EXPECT_EQ(XmlHelper::getBufferRootNode("<a", XML_PARSE_NOERROR, nullptr), nullptr);
}

TEST(XmlHelper, GetFileRootNodeDoesNotReadStandardInput)
{
    // These file names mean the standard input. It contains a valid document here, which must not be read.
    for (const char* name : {"-", "/dev/stdin"}) {
        const StandardInput input("<a/>");
        EXPECT_EQ(XmlHelper::getFileRootNode(name, XML_PARSE_NOERROR, nullptr), nullptr) << name;
    }
}

TEST(XmlHelper, GetFileRootNodeRefusesCompressedFilesAndHugeEntities)
{
    const TemporaryFolder folder;
    // Returns the attribute "v" of the root element, or "refused" if the document isn't read.
    const auto read = [&](const std::string& text) {
        xmlNode* root =
            XmlHelper::getFileRootNode(folder.Write("a b.xml", text).c_str(), XML_PARSE_DTDLOAD, nullptr);
        const KString value = root ? XmlHelper::getStringProp(root, "v", "none") : KString("refused");
        XmlHelper::freeXmlDoc(root);
        return std::string(value.Buffer());
    };
    // Writes a compressed file, and returns its bytes.
    const auto pack = [&](const char* name, const std::string& text) {
        const gzFile file = gzopen((folder / name).c_str(), "wb");
        gzwrite(file, text.data(), unsigned(text.size()));
        gzclose(file);
        return folder.Read(name);
    };
    // A DTD is a file that defines entities, here `e`. "plain.dtd" also refers to a named pipe. "packed.dtd"
    // is compressed.
    const std::string entity = "<!ENTITY e 'known'>";
    folder.Write("plain.dtd", entity + "<!ENTITY % more SYSTEM 'pipe'>%more;");
    pack("packed.dtd", entity);
    MakePipe(folder / "pipe");
    // A document of about 100 KB that expands to 100 MB.
    std::string large = "<!DOCTYPE a [<!ENTITY e '" + std::string(100000, 'x') + "'>]><a v='";
    for (int i = 0; i < 1000; ++i) large += "&e;";
    const struct {
        std::string text, value;
    } cases[] = {
        {"<a v='1'/>", "1"},
        {pack("packed", "<a v='1'/>"), "refused"},
        {"<!DOCTYPE a SYSTEM 'plain.dtd'><a v='&e;'/>", "known"},
        {"<!DOCTYPE a SYSTEM 'packed.dtd'><a v='1'/>", "refused"},
        {"<!DOCTYPE a SYSTEM 'pipe'><a v='1'/>", "1"},  // Ignores the pipe, since reading would block.
        {large + "'/>", "refused"},
    };
    for (const auto& c : cases) EXPECT_EQ(read(c.text), c.value) << c.text.substr(0, 60);
}

TEST(XmlHelper, NeverAccessesNetwork)
{
    // Parse documents that refer to a local server.
    const HttpServer server;
    const std::string url = server.Url() + "/x";
    const std::string text = "<!DOCTYPE r SYSTEM '" + url + "' [<!ENTITY e SYSTEM '" + url + "'>]><r>&e;</r>";
    constexpr int kOptions = XML_PARSE_NOENT | XML_PARSE_DTDLOAD | XML_PARSE_NOERROR | XML_PARSE_NOWARNING;
    for (xmlParserCtxt* context : {static_cast<xmlParserCtxt*>(nullptr), xmlNewParserCtxt()}) {
        EXPECT_EQ(XmlHelper::getFileRootNode(url.c_str(), kOptions, context), nullptr);
        XmlHelper::freeXmlDoc(XmlHelper::getBufferRootNode(text.c_str(), kOptions, context));
        xmlFreeParserCtxt(context);
    }
    EXPECT_EQ(server.CountConnections(), 0);
}

TEST(XmlHelper, FindFirstNodeSearchesOnlyNodeAndItsDirectChildren)
{
    const Parsed root("<Root><!--Item-->Item<item n='1'><deep/></item><ITEM n='2'/></Root>");
    // The comment and the text "Item" are skipped, and case is ignored.
    xmlNode* item = XmlHelper::findFirstNode(root, "Item");
    EXPECT_STREQ(XmlHelper::getStringProp(item, "n", nullptr), "1");
    EXPECT_EQ(XmlHelper::findFirstNode(root, "ROOT"), root);
    // `findFirstChild` doesn't return the node itself. "deep" is a child of a child, so it isn't found.
    EXPECT_EQ(XmlHelper::findFirstChild(root, "root"), nullptr);
    EXPECT_EQ(XmlHelper::findFirstNode(root, "deep"), nullptr);
    EXPECT_EQ(XmlHelper::findFirstNode(nullptr, "deep"), nullptr);
}

TEST(XmlHelper, IsAssetPropReturnsTrueOnlyForChildrenOfProperties)
{
    const Parsed root("<Root><properties><p/></properties></Root>");
    xmlNode* properties = XmlHelper::findFirstChild(root, "properties");
    EXPECT_TRUE(XmlHelper::isAssetProp(XmlHelper::findFirstChild(properties, "p")));
    EXPECT_FALSE(XmlHelper::isAssetProp(properties));
    EXPECT_FALSE(XmlHelper::isAssetProp(root));
}

TEST(XmlHelper, AttributeGettersConvertValueOrReturnDefault)
{
    // A Boolean value is a word such as "yes" or "off". A number can be followed by other characters. If the
    // value can't be converted, the getters return the default, except for `getDoubleProp`, which returns 0.
    // It can't convert "1e", because the exponent is missing.
    const struct {
        const char* text;
        bool boolean;   // The default is true.
        int integer;    // The default is 7.
        double number;  // 0 if the text isn't a number.
    } cases[] = {
        {"Yes", true, 7, 0},         {"OFF", false, 7, 0},
        {"maybe", true, 7, 0},       {"12abc", true, 12, 12},
        {" -2.5e1x", true, -2, -25}, {"99999999999", true, 2147483647, 99999999999.0},
        {"1e", true, 1, 0},          {"7e0e8", true, 7, 7},
        {"1e999", true, 1, DBL_MAX}, {"", true, 7, 0},
    };
    const Parsed root("<a/>");
    for (const auto& c : cases) {
        ASSERT_TRUE(XmlHelper::setStringProp(root, "x", c.text));
        EXPECT_EQ(XmlHelper::getBoolProp(root, "x", true), c.boolean) << c.text;
        EXPECT_EQ(XmlHelper::getIntProp(root, "x", 7), c.integer) << c.text;
        EXPECT_EQ(XmlHelper::getDoubleProp(root, "x", 7), c.number) << c.text;
    }
    XmlHelper::setStringProp(root, "x", "2.5 m");
    EXPECT_EQ(XmlHelper::getFloatProp(root, "x", 7), 2.5f);
    // "X" is missing, because the names of attributes are case-sensitive.
    EXPECT_TRUE(XmlHelper::hasProp(root, "x"));
    EXPECT_FALSE(XmlHelper::hasProp(root, "X"));
    EXPECT_EQ(XmlHelper::getFloatProp(root, "X", 7), 7.0f);
    EXPECT_EQ(XmlHelper::getDoubleProp(root, "X", 7), 7.0);
    EXPECT_STREQ(XmlHelper::getStringProp(root, "X", nullptr), "");
}

TEST(XmlHelper, RecurseReadSkipsChildrenIfCallbackReturnsFalse)
{
    std::string names;
    // `recurseRead` calls `AppendName` for each node, parents first. `AppendName` returns false for "closed",
    // so the children of this element are skipped.
    const Parsed root("<a><b><c/></b><closed><d/></closed>x<e/></a>");
    XmlHelper::recurseRead(root, AppendName, &names);
    EXPECT_EQ(names, "a b c closed text e ");  // The "x" is a node with the name "text".
}

TEST(XmlHelper, RecurseReadSkipsContentOfEntityReferences)
{
    // The entity `b` contains the element "y", which isn't visited.
    std::string names;
    const Parsed root("<!DOCTYPE r [<!ENTITY a '<x>x</x>'><!ENTITY b '<y>&a;</y>'>]><r>&b;<z/></r>");
    XmlHelper::recurseRead(root, AppendName, &names);
    EXPECT_EQ(names, "r b z ");  // "b" is the entity reference itself.
}
