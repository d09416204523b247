#include "zemfilesdk/base/name.h"

#include <cstdlib>
#include <new>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/renaming_strategy.h"

using namespace zemsdk_vq_infra;

namespace {

std::vector<std::string> TakeTexts(KArrayTemplate<KString*> texts)
{
    std::vector<std::string> result;
    for (int i = 0; i < texts.GetCount(); ++i) result.push_back(texts[i]->Buffer());
    KDeleteArrayElements(texts);
    return result;
}

}  // namespace

TEST(Name, IsRenamedReturnsTrueIfNameIsUnchanged)
{
    // `IsRenamed` returns the opposite of what its name suggests.
    KName name("Cube");
    EXPECT_STREQ(name.GetCurrentName(), "Cube");
    EXPECT_TRUE(name.IsRenamed());
    name.SetCurrentName("Cube1");
    EXPECT_STREQ(name.GetInitialName(), "Cube");
    EXPECT_FALSE(name.IsRenamed());
    name.SetInitialName(name.GetCurrentName());
    EXPECT_STREQ(name.GetInitialName(), "Cube1");
    EXPECT_TRUE(name.IsRenamed());
}

TEST(Name, CopiesDoNotIncludeTheNamespace)
{
    // A name consists of an initial name, a current name and a namespace.
    KName name("a");
    name.SetCurrentName("b");
    name.SetNameSpace("ns");
    EXPECT_STREQ(KName(name).GetNameSpace(), "");
    KName target("x");
    target.SetNameSpace("other");
    target = name;
    EXPECT_STREQ(target.GetInitialName(), "a");
    EXPECT_STREQ(target.GetCurrentName(), "b");
    EXPECT_STREQ(target.GetNameSpace(), "other");
}

TEST(Name, GetNameSpaceArrayReturnsInnermostPartFirst)
{
    const struct {
        const char* nameSpace;
        std::vector<std::string> parts;
    } cases[] = {
        {"", {}}, {"a:b:c", {"c", "b", "a"}}, {"a::b", {"b", "", "a"}}, {":a", {"a", ""}}, {"a:", {"", "a"}},
    };
    for (const auto& c : cases) {
        KName name("x");
        name.SetNameSpace(c.nameSpace);
        EXPECT_EQ(TakeTexts(name.GetNameSpaceArray(':')), c.parts) << c.nameSpace;
    }
}

TEST(Name, GetNameSpaceArrayThrowsIfMemoryRunsOut)
{
    KName name("x");
    name.SetNameSpace("a:b:c:d:e");
    // Arrays can be created with space for 4 items, but not extended.
    SetReallocHandler([](void* block, size_t size) { return block ? nullptr : std::malloc(size); });
    EXPECT_THROW(name.GetNameSpaceArray(':'), std::bad_alloc);
    SetReallocHandler(std::realloc);
}

TEST(NumberRenamingStrategy, AppendsNumbersOnlyToRepeatedNames)
{
    // The names are passed to `Rename` in this order. It compares each name only with the original names of
    // the earlier rows. So the first "a1" isn't changed, although the second "a" has become "a1". `Rename`
    // returns whether it has changed the name.
    KNumberRenamingStrategy strategy;
    const struct {
        const char *name, *renamed;
    } cases[] = {{"a", "a"}, {"a", "a1"}, {"A", "A"}, {"a", "a2"}, {"a1", "a1"}, {"a1", "a11"}};
    for (const auto& c : cases) {
        KName name(c.name);
        EXPECT_EQ(strategy.Rename(name), std::string(c.name) != c.renamed);
        EXPECT_STREQ(name.GetCurrentName(), c.renamed);
    }
    // A clone hasn't received any names yet, and `Clear` forgets all names. So "a" isn't renamed.
    KName name("a");
    KRenamingStrategy* clone = strategy.Clone();
    EXPECT_FALSE(clone->Rename(name));
    delete clone;
    strategy.Clear();
    EXPECT_FALSE(strategy.Rename(name));
}
