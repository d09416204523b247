#include "zemfilesdk/zemioplugins/wxs/renaming_strategy_wxs.h"

#include <gmock/gmock.h>

#include <memory>
#include <set>

#include "zemfilesdk/base/name.h"

using namespace zemsdk_vq_infra;

namespace {

std::vector<std::string> RenameAll(const std::vector<std::string>& names, int limit)
{
    KRenamingStrategyWXS strategy;
    std::vector<std::string> renamed;
    for (const std::string& name : names) {
        KString text = name.c_str();
        strategy.RenameToLength(text, limit);
        renamed.push_back(text.Buffer());
    }
    return renamed;
}

TEST(RenamingStrategyWxs, NamesAreShortenedAndMadeUnique)
{
    // `limit` is the maximum length of the new names.
    const struct {
        int limit;
        std::vector<std::string> names, renamed;
    } cases[] = {
        // If a truncated name is already used, it loses three more characters. If the result is used too, it
        // gets a number.
        {10, {"ABCDEFGHIJKL", "ABCDEFGHIJKL", "ABCDEFGHIJKL"}, {"ABCDEFGHIJ", "ABCDEFG", "ABCDEFG1"}},
        // If a name that isn't too long is already used, it only gets a number.
        {10, {"Box", "Box", "Box", "Box1"}, {"Box", "Box1", "Box2", "Box11"}},
        {10, {"Box", "Box1", "Box"}, {"Box", "Box1", "Box2"}},
        // Names are case-sensitive.
        {10, {"Box", "box"}, {"Box", "box"}},
        // The namespace before the first "::" is removed.
        {10, {"ns::Sphere", "a::b::c", "", ""}, {"Sphere", "b::c", "", "1"}},
        // The number replaces the last character if there is no space for it.
        {10, {"tenletters", "tenletters", "tenletters"}, {"tenletters", "tenletter1", "tenletter2"}},
        // These names have 16 characters, one more than the limit.
        {15, {"sixteen letters.", "sixteen letters."}, {"sixteen letters", "sixteen lett"}},
    };
    for (const auto& c : cases) EXPECT_EQ(RenameAll(c.names, c.limit), c.renamed);
}

TEST(RenamingStrategyWxs, ThousandsOfSimilarNamesStayShortAndUnique)
{
    std::vector<std::string> names;
    for (int i = 0; i < 12000; ++i) {
        names.push_back("MachinePart" + std::to_string(i));
        names.push_back("Machin" + std::to_string(i));
    }
    // The second argument is the maximum length of the new names.
    const std::vector<std::string> renamed = RenameAll(names, 10);
    EXPECT_EQ(std::set<std::string>(renamed.begin(), renamed.end()).size(), names.size());
    for (const std::string& name : renamed) ASSERT_LE(name.size(), 10u) << name;
}

TEST(RenamingStrategyWxs, ClonesAndClearedStrategiesStartWithoutUsedNames)
{
    KRenamingStrategyWXS strategy;
    using Result = std::pair<std::string, bool>;
    // Returns the new name, and whether it got a number because the name was already used.
    const auto rename = [](KRenamingStrategy& with) {
        KName name("ns::Box");
        const bool isNumbered = with.Rename(name);
        return Result(name.GetCurrentName(), isNumbered);
    };
    EXPECT_EQ(rename(strategy), Result("Box", false));
    EXPECT_EQ(rename(strategy), Result("Box1", true));
    EXPECT_EQ(rename(*std::unique_ptr<KRenamingStrategy>(strategy.Clone())), Result("Box", false));
    strategy.Clear();
    EXPECT_EQ(rename(strategy), Result("Box", false));
}

}  // namespace
