// Functions that read and create the XML elements of Collada files.

#include <gmock/gmock.h>

#include <libxml/parser.h>

#include <climits>
#include <cmath>
#include <limits>

#include "zemfilesdk/zemioplugins/collada/dae_building_p.h"
#include "zemfilesdk/zemioplugins/collada/dae_reading_p.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

class DaeElements : public testing::Test {
protected:
    ~DaeElements() override
    {
        for (xmlDoc* document : documents) xmlFreeDoc(document);
    }

    xmlNode* Parse(const std::string& text)
    {
        documents.push_back(xmlReadMemory(text.data(), int(text.size()), "", nullptr, XML_PARSE_NONET));
        return xmlDocGetRootElement(documents.back());
    }

    /// Parses a source. `accessor` contains the attributes of its accessor.
    xmlNode* Source(const std::string& accessor, const std::string& values)
    {
        return Parse("<source><float_array count='2'>" + values +
                     "</float_array><technique_common><accessor " + accessor +
                     "/></technique_common></source>");
    }

    static std::string Print(xmlNode* element)
    {
        xmlBuffer* buffer = xmlBufferCreate();
        xmlNodeDump(buffer, element->doc, element, 0, 0);
        const std::string text = reinterpret_cast<const char*>(xmlBufferContent(buffer));
        xmlBufferFree(buffer);
        return text;
    }

    std::vector<xmlDoc*> documents;
    /// An element to which tests add others.
    xmlNode* root = Parse("<r/>");
};

template <class T>
KArrayTemplate<T> Array(std::initializer_list<T> items)
{
    KArrayTemplate<T> array;
    for (const T& item : items) array.Add(item);
    return array;
}

template <class T>
std::vector<T> Items(const KArrayTemplate<T>& array)
{
    return {array.GetArray(), array.GetArray() + array.GetCount()};
}

TEST_F(DaeElements, ParseDoubleReturnsNumberAndMovesToNextToken)
{
    const struct {
        const char* text;
        double value;
        /// The text after the number, where `cursor` points afterwards.
        const char* rest;
    } cases[] = {
        {"  -12.5e2 7", -1250, "7"},
        {"1.5abc 2", 1.5, "2"},
        {".", 0, ""},
        {"0.1", 0.1, ""},
        {"+2.5\r\n3", 2.5, "3"},
        {"1e 5", 1, "5"},
        {"25E-1", 2.5, ""},
        {"0e999", 0, ""},
        {"", 0, ""},
        {"nan 1", 0, "1"},
        // Old programs write "-1.#IND" instead of "nan".
        {"-1.#IND 1", 0, "1"},
        {"1,5 2", 1, "2"},
        {"-.5 .", -0.5, "."},
        {"7. 1", 7, "1"},
        {"-12.345678\t1", -12.345678, "1"},
        {"5411932.6780000001", 5411932.678, ""},
        {"1e-999 1", 0, "1"},
        {"-1e999", -HUGE_VAL, ""},
        {"-inf 1", 0, "1"},
    };
    for (const auto& c : cases) {
        const char* cursor = c.text;
        EXPECT_EQ(DaeParseDouble(cursor), c.value) << c.text;
        EXPECT_STREQ(cursor, c.rest) << c.text;
    }
    // Numbers can have more digits than a `double` can store.
    const std::string longest = "0." + std::string(400, '3');
    const char* cursor = longest.c_str();
    EXPECT_EQ(DaeParseDouble(cursor), 1 / 3.0);
}

TEST_F(DaeElements, ParseIntIgnoresNonDigitsAndClampsToIntRange)
{
    const struct {
        const char* text;
        int value;
        /// The text after the number, where `cursor` points afterwards.
        const char* rest;
    } cases[] = {
        {"-3 4", -3, "4"},
        {"1,2", 12, ""},
        {" +7\t8", 7, "8"},
        {"1.5", 15, ""},
        {"99999999999 1", INT_MAX, "1"},
        {"-99999999999", INT_MIN, ""},
    };
    for (const auto& c : cases) {
        const char* cursor = c.text;
        EXPECT_EQ(DaeParseInt(cursor), c.value) << c.text;
        EXPECT_STREQ(cursor, c.rest) << c.text;
    }
}

TEST_F(DaeElements, ReadFloatSourceReadsDeclaredNumberOfValuesOrFails)
{
    const struct {
        /// The attributes that declare the number of values: `count` multiplied by `stride`.
        const char* accessor;
        const char* values;
        /// Whether the function succeeds, and how many values it reads.
        bool isRead;
        size_t count;
    } cases[] = {
        {"count='3' stride='2'", "1 2 3 4 5 6", true, 6},
        {"count='3' stride='2'", "1 2 3 4 5", false, 5},
        {"count='2' stride='2'", "1 2 3 4 5", true, 4},
        // The accessor declares no number.
        {"", "1", false, 1},
        {"count='0'", " \n ", true, 0},
        {"count='2000000000' stride='2000000000'", "1 2", false, 2},
        {"count='-1'", "", false, 0},
    };
    for (const auto& c : cases) {
        KArrayTemplate<double> values = Array({9.0, 9.0, 9.0});
        EXPECT_EQ(DaeReadFloatSource(Source(c.accessor, c.values), values), c.isRead) << c.accessor;
        EXPECT_EQ(Items(values).size(), c.count) << c.accessor;
    }
    // Without an accessor, the `count` of the array applies.
    KArrayTemplate<double> values;
    EXPECT_TRUE(
        DaeReadFloatSource(Parse("<source><float_array count='2'>1 2</float_array></source>"), values));
    EXPECT_FALSE(DaeReadFloatSource(nullptr, values));
}

TEST_F(DaeElements, ReadVector2SourceReadsFirstTwoNumbersOfEachItem)
{
    KArrayTemplate<KZemVector2> vectors;
    EXPECT_TRUE(DaeReadVector2Source(Source("count='2' stride='3'", "1 2 9 3 4 9"), vectors));
    EXPECT_THAT(Items(vectors), ElementsAre(KZemVector2(1, 2), KZemVector2(3, 4)));
    // The items have only one number, or more numbers than the array.
    EXPECT_FALSE(DaeReadVector2Source(Source("count='2' stride='1'", "1 2"), vectors));
    EXPECT_FALSE(DaeReadVector2Source(Source("count='2' stride='2147483647'", "1 2 3 4"), vectors));
}

TEST_F(DaeElements, SourcesAreReadFromOffsetOfAccessor)
{
    // The accessor skips the 9 at the start, and the 0 after each vector.
    const char* numbers = "9 1 2 3 0 4 5 6 0 7";
    KArrayTemplate<KZemVector4> vectors;
    EXPECT_TRUE(DaeReadVector3Source(Source("count='2' stride='4' offset='1'", numbers), vectors));
    EXPECT_THAT(Items(vectors), ElementsAre(KZemVector4(1, 2, 3), KZemVector4(4, 5, 6)));
    // There are too few numbers after this offset.
    EXPECT_FALSE(DaeReadVector3Source(Source("count='2' stride='4' offset='5'", "1 2 3 0 4 5 6"), vectors));
    KDaeNames names;
    EXPECT_TRUE(DaeReadNameSource(
        Parse("<source><Name_array>a b c</Name_array><technique_common><accessor count='1' offset='1'/>"
              "</technique_common></source>"),
        names));
    ASSERT_EQ(names.GetCount(), 1);
    EXPECT_STREQ(*names[0], "b");
}

TEST_F(DaeElements, ReadColorSourceAcceptsThreeOrFourComponents)
{
    KArrayTemplate<KZemColor> colors;
    EXPECT_TRUE(DaeReadColorSource(Source("count='1' stride='3'", "1.5 0.5 0"), colors));
    // Components are limited to 1.
    EXPECT_THAT(Items(colors), ElementsAre(KZemColor(1, 0.5, 0, 1)));
    // If the accessor has no attribute `count`, the function leaves `colors` unchanged.
    EXPECT_TRUE(DaeReadColorSource(Source("", "1 1 1 1 1 1 1 1"), colors));
    EXPECT_EQ(colors.GetCount(), 1);
    EXPECT_FALSE(DaeReadColorSource(Source("count='1' stride='2'", "1 1"), colors));
}

TEST_F(DaeElements, ReadNameSourceAcceptsNameArrayAndIDREFArray)
{
    KDaeNames names;
    for (const char* kind : {"Name_array", "IDREF_array"}) {
        const std::string array = std::string("<") + kind + " count='2'>\n a\tb </" + kind + ">";
        EXPECT_TRUE(DaeReadNameSource(Parse("<source>" + array + "</source>"), names));
        ASSERT_EQ(names.GetCount(), 2);
        EXPECT_STREQ(*names[1], "b");
    }
}

TEST_F(DaeElements, FindsChildElementsByExactNameIdOrProfile)
{
    // The search is case-sensitive: "b" and "B" are different elements.
    xmlNode* parent = Parse(
        "<a url='x.dae#y#z'><!-- b --><B id='1'/><technique profile='P'/><b id=''/><b id='1' url='q'/></a>");
    EXPECT_EQ(DaeGetAttribute(DaeFindChild(parent, "b"), "id"), "");
    EXPECT_STREQ(DaeGetName(DaeFindChildById(parent, "1")), "B");
    EXPECT_FALSE(DaeFindChildById(parent, ""));
    EXPECT_TRUE(DaeGetTechniqueByProfile(parent, "P"));
    EXPECT_FALSE(DaeGetTechniqueByProfile(parent, "p"));
    // The fragment of a URL starts after the first "#".
    EXPECT_EQ(DaeGetUrl(parent).url, "x.dae#y#z");
    EXPECT_EQ(DaeGetUrl(parent).fragment, "y#z");
    EXPECT_EQ(DaeGetUrl(DaeFindChild(parent, "B")).url, "");
    // Elements can be null. They then have no children.
    EXPECT_FALSE(DaeGetAccessor(nullptr));
}

TEST_F(DaeElements, WritesValidXMLForTextsWithMarkupAndInvalidCharacters)
{
    DaeAddAttribute(DaeAddElement(root, "a", "Fish & <Chips>\x01 \xE9 \xC3\xA9 \xF0\x9F"), "b",
                    "\"&\x02\xFF");
    xmlNode* copy = Parse(Print(root));
    // Control characters are removed. Bytes that aren't valid UTF-8 are interpreted as Latin-1.
    EXPECT_EQ(DaeGetContent(copy), "Fish & <Chips> \xC3\xA9 \xC3\xA9 \xC3\xB0\xC2\x9F");
    EXPECT_EQ(DaeGetAttribute(DaeFindChild(copy, "a"), "b"), "\"&\xC3\xBF");
}

TEST_F(DaeElements, WritesInfinityAndNaNAsXMLSchemaRequires)
{
    const double infinity = std::numeric_limits<double>::infinity();
    const KArrayTemplate<KZemVector2> vectors =
        Array({KZemVector2(std::nan(""), infinity), KZemVector2(-infinity, 1)});
    EXPECT_EQ(DaeGetContent(DaeAddFloatArray2(root, "v", vectors)), "\nNaN INF\n-INF 1.000000\n");
}

TEST_F(DaeElements, WritesArraysWithLineBreaks)
{
    // A line contains 16 numbers, one vector, or about 70 characters of names.
    KArrayTemplate<double> values;
    for (int i = 0; i < 17; ++i) values.Add(i == 16 ? 0.5 : 0);
    EXPECT_EQ(
        Print(DaeAddFloatArray(root, "v", values)), "<float_array id=\"v\" count=\"17\">\n\n0.000000" + [] {
            std::string zeros;
            for (int i = 1; i < 16; ++i) zeros += " 0.000000";
            return zeros;
        }() + "\n0.500000</float_array>");
    EXPECT_EQ(Print(DaeAddFloatArray3(root, "v", Array({KZemVector4(1, 2, 3), KZemVector4(4, 5, 6)}))),
              "<float_array id=\"v\" count=\"6\">\n1.000000 2.000000 3.000000\n4.000000 5.000000 6.000000\n"
              "</float_array>");

    KStringList names;
    const std::string name(40, 'a');
    for (const std::string& text : {name, name, std::string("b")}) names.Add(text.c_str());
    EXPECT_EQ(Print(DaeAddNameArray(root, "n", names)),
              "<Name_array id=\"n\" count=\"3\">\n " + name + "\n" + name + " b</Name_array>");
    EXPECT_EQ(Print(DaeAddNameArray(root, "n", KStringList())),
              "<Name_array id=\"n\" count=\"0\">\n</Name_array>");
}

TEST_F(DaeElements, WrittenSourcesCanBeReadAgain)
{
    // Writes sources of several types with `DaeAdd...Source` functions, and reads each with the matching
    // `DaeRead...Source` function.
    KZemXMatrix matrix;
    matrix.SetTRS(KZemVector4(1, 2, 3), KZemVector4(0, 0, 90), KZemVector4(1, 1, 1));
    KArrayTemplate<KZemXMatrix> matrices;
    EXPECT_TRUE(
        DaeReadMatrixSource(DaeAddXMatrixSource(root, "m", Array({matrix, KZemXMatrix()})), matrices));
    ASSERT_EQ(matrices.GetCount(), 2);
    EXPECT_EQ(matrices[0], matrix);
    // Some programs ignore parameters without a name.
    EXPECT_EQ(DaeGetAttribute(DaeFindChild(DaeGetAccessor(DaeFindChild(root, "source")), "param"), "name"),
              "TRANSFORM");
    // The text of a single matrix ends with a line feed. `DaeParseMatrices` appends its matrix to the two
    // existing ones.
    const KString text = DaeMatrixText(matrix);
    EXPECT_STREQ(text.Buffer() + text.GetLen() - 9, "1.000000\n");
    EXPECT_EQ(DaeParseMatrices(text, matrices), 1);
    EXPECT_EQ(matrices[2], matrix);

    KArrayTemplate<KZemVector2> uvs;
    EXPECT_TRUE(DaeReadVector2Source(DaeAddVector2Source(root, "u", Array({KZemVector2(0.5, 1)})), uvs));
    EXPECT_THAT(Items(uvs), ElementsAre(KZemVector2(0.5, 1)));
    // An empty source.
    KArrayTemplate<KZemVector4> points;
    EXPECT_TRUE(DaeReadVector3Source(DaeAddVector3Source(root, "p", points), points));
    KArrayTemplate<KZemColor> colors;
    EXPECT_TRUE(DaeReadColorSource(DaeAddColorSource(root, "c", Array({KZemColor(0, 1, 0, 0.5)})), colors));
    EXPECT_THAT(Items(colors), ElementsAre(KZemColor(0, 1, 0, 0.5)));

    KStringList names;
    names.Add("LINEAR");
    KDaeNames read;
    EXPECT_TRUE(DaeReadNameSource(DaeAddNameSource(root, "n", names, "name", true), read));
    EXPECT_EQ(read.GetCount(), 1);
}

TEST_F(DaeElements, AddsElementsForSourcesInputsAndColors)
{
    // `DaeAddFloatSource` adds an accessor for each parameter. Because the last argument is `false`, the
    // accessors are in an element that only this library reads.
    KStringList names;
    names.Add("A");
    names.Add("B");
    EXPECT_EQ(
        Print(DaeAddFloatSource(root, "s", names, KArrayTemplate<double>(), false)),
        "<source id=\"s\"><float_array id=\"s-array\" count=\"0\">\n</float_array>"
        "<technique profile=\"TOVI\">"
        "<accessor source=\"#s-array\" count=\"0\" stride=\"2\"><param name=\"A\" type=\"float\"/></accessor>"
        "<accessor source=\"#s-array\" count=\"0\" stride=\"2\"><param name=\"B\" type=\"float\"/></accessor>"
        "</technique></source>");
    EXPECT_EQ(Print(DaeAddInput(root, "VERTEX", nullptr)), "<input semantic=\"VERTEX\"/>");
    EXPECT_EQ(Print(DaeAddInput(root, "UV", "s", 1, 0)),
              "<input semantic=\"UV\" offset=\"1\" set=\"0\" source=\"#s\"/>");
    const double color[] = {1, 0.5, 0};
    EXPECT_EQ(Print(DaeAddColor(root, "diffuse", color)),
              "<diffuse><color sid=\"diffuse\">1.000000 0.500000 0.000000 1.000000</color></diffuse>");
}

}  // namespace
