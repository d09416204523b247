#include "zemfilesdk/io/product_info.h"

#include <cstring>

#include "tests/system/http_server.h"

using namespace zemsdk_vq_infra;
using testing::ElementsAre;

namespace {

const char kList[] = R"(<zeminfo>
  <os name="Linux">
    <zemplugin name="Kettle">
      <package_version>P4</package_version><version_number>4</version_number>
      <build_number>40</build_number><url>http://shop/4?a&amp;b</url>
      <message_loc><ENU>Boils</ENU><DEU>Kocht</DEU><DEU>Nie</DEU></message_loc>
    </zemplugin>
    <zemplugin name="Kettle" show="1">
      <version_number>3</version_number><message>Newer</message><build_number>30</build_number>
    </zemplugin>
    <zemplugin name="Kettle" show="False"><version_number>5</version_number></zemplugin>
    <zemplugin name="Kettle" show="0"><version_number>6</version_number></zemplugin>
    <zemplugin name="Kettle"><version_number>2</version_number></zemplugin>
    <zemplugin name="Pot"><version_number>7</version_number></zemplugin>
    <Zemplugin name="Kettle"><version_number>8</version_number></Zemplugin>
  </os>
  <other><zemplugin name="Kettle"><version_number>9</version_number></zemplugin></other>
</zeminfo>)";

int CompareProducts(const KZemProductInfo* a, const KZemProductInfo* b)
{
    return std::strcmp(a->GetProduct(), b->GetProduct());
}

int CompareVersions(const void* a, const void* b)
{
    return std::strcmp((*static_cast<const KZemProductInfo* const*>(a))->GetVersion(),
                       (*static_cast<const KZemProductInfo* const*>(b))->GetVersion());
}

class ProductInfo : public testing::Test {
protected:
    ~ProductInfo() override { KDeleteArrayElements(found); }

    bool Fetch(const std::string& address, const char* language)
    {
        const KZemProductInfo installed("Kettle", "", "", "2", "", "", "ENU", "");
        return KZemProductInfoBuilder().FillArray(address.c_str(), found, &installed, CompareProducts,
                                                  CompareVersions, language);
    }

    std::vector<std::string> Describe() const
    {
        std::vector<std::string> lines;
        for (int i = 0; i < found.GetCount(); ++i) {
            const KZemProductInfo& info = *found[i];
            std::string& line = lines.emplace_back(info.GetVersion().Buffer());
            for (const KString& text :
                 {info.GetPackageVersion(), info.GetOS(), info.GetBuildNumber(), info.GetURL(),
                  info.GetLang(0), info.GetMessageStr(0), info.GetMessageStr(1)}) {
                if (!text.IsEmpty()) line += std::string(" ") + text.Buffer();
            }
        }
        return lines;
    }

    KArrayTemplate<KZemProductInfo*> found;
};

}  // namespace

TEST_F(ProductInfo, FillArrayAddsNewerVersionsWithMessagesInRequestedLanguage)
{
    const HttpServer server({{"/list.xml", HttpServer::Announce(kList)}});
    // The installed version is 2. The downloaded list contains the newer versions 3 and 4, and entries that
    // are ignored, for example because they are hidden or belong to another product.
    // The array already contains the version 3.5. It is kept, and sorted together with the new versions.
    found.Add(new KZemProductInfo("Mine", "", "", "3.5", "", "", "FRA", "Salut"));
    ASSERT_TRUE(Fetch(server.Url() + "/list.xml", "DEU"));
    // Each string: version, package version, operating system, build number, URL, language and message. Empty
    // values are omitted. Version 3 has no package version and no URL in the list, so those of the previous
    // entry are used.
    EXPECT_THAT(Describe(), ElementsAre("3 P4 Linux 30 http://shop/4?a&b", "3.5 FRA Salut",
                                        "4 P4 Linux 40 http://shop/4?a&b Kocht"));
    KDeleteArrayElements(found);

    // If the language is English, `FillArray` ignores everything after the element "message" of an entry. In
    // version 3, this is the build number 30, so the one of the previous entry is used.
    ASSERT_TRUE(Fetch(server.Url() + "/list.xml", "ENU"));
    EXPECT_THAT(Describe(), ElementsAre("3 P4 Linux 40 http://shop/4?a&b Newer",
                                        "4 P4 Linux 40 http://shop/4?a&b Boils"));
}

TEST_F(ProductInfo, FillArrayAddsNothingIfListIsInvalidOrUnreachable)
{
    const char other[] =
        "<list><os><zemplugin name='Kettle'><version_number>3</version_number></zemplugin></os></list>";
    const HttpServer server({
        // The end of this list is missing.
        {"/cut.xml", HttpServer::Announce(std::string(kList, sizeof kList - 5))},
        {"/empty.xml", HttpServer::Announce("")},
        {"/other.xml", HttpServer::Announce(other)},
    });
    EXPECT_FALSE(Fetch(server.Url() + "/cut.xml", "ENU"));
    EXPECT_FALSE(Fetch(server.Url() + "/empty.xml", "ENU"));
    // The function succeeds if the file is valid XML. But it ignores the entry, since the root element isn't
    // "zeminfo".
    EXPECT_TRUE(Fetch(server.Url() + "/other.xml", "ENU"));
    // There is no server at this port.
    EXPECT_FALSE(Fetch("http://127.0.0.1:0/list.xml", "ENU"));
    EXPECT_EQ(found.GetCount(), 0);
}
