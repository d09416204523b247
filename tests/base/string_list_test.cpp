#include "zemfilesdk/base/string_list.h"

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "zemfilesdk/base/memory.h"

using namespace zemsdk_vq_infra;

namespace {

std::vector<std::string> Texts(const KStringList& list)
{
    std::vector<std::string> texts;
    for (int i = 0; i < list.GetCount(); ++i) texts.push_back(list.GetStringAt(i));
    return texts;
}

using KTexts = std::vector<std::string>;

}  // namespace

TEST(StringList, SetTextAndGetTextSeparateItemsWithTildes)
{
    // `SetText` returns the index of the last item, or 0 if there is none. `GetText` appends `written` to a
    // string. A tilde at the end of `text` adds no empty item.
    const struct {
        const char* text;
        KTexts items;
        int result;
        const char* written;
    } cases[] = {
        {"a~b~c", {"a", "b", "c"}, 2, "a~b~c"},
        {"~a~~b~", {"", "a", "", "b"}, 3, "~a~~b"},
        {"~", {""}, 0, ""},
        {"", {}, 0, ""},
        {nullptr, {}, 0, ""},
    };
    KStringList list;
    for (const auto& c : cases) {
        list.Add("old");
        EXPECT_EQ(list.SetText(c.text), c.result);
        EXPECT_EQ(Texts(list), c.items);
        KString text("x");
        list.GetText(text);
        EXPECT_EQ(std::string(text), std::string("x") + c.written);
    }
}

TEST(StringList, InsertAtAppendsAndSetStringAtFailsIfIndexIsBeyondTheEnd)
{
    // Each item has a string and a reference, which is a number. The last argument of `InsertAt` is the
    // reference.
    KStringList list;
    list.SetText("b~c");
    EXPECT_EQ(list.InsertAt(99, "z", 7), 2);
    EXPECT_EQ(list.InsertAt(0, nullptr, 1), 0);
    EXPECT_EQ(list.InsertItemAt(1, new KStringListItem("a", 2)), 1);
    EXPECT_EQ(Texts(list), (KTexts{"", "a", "b", "c", "z"}));
    // `GetStringAt` and `SetStringAt` reject an index beyond the end.
    EXPECT_EQ(list.GetStringAt(5), nullptr);
    EXPECT_FALSE(list.SetStringAt(5, "x"));
    EXPECT_TRUE(list.SetStringAt(4, "y"));
    EXPECT_STREQ(list[4], "y");
    EXPECT_EQ(list.GetReferenceAt(4), 7u);
}

TEST(StringList, FindsAndRemovesTheFirstMatch)
{
    // Each item has a string and a reference, which is a number.
    KStringList list;
    list.Add("a", 1);
    list.Add("", 2);
    list.Add("a", 3);
    EXPECT_EQ(list.FindIndex("a"), 0);
    EXPECT_EQ(list.FindIndex("A"), -1);
    EXPECT_EQ(list.FindIndex(size_t(3)), 2);
    EXPECT_EQ(list.FindIndex(nullptr), 1);  // Null counts as the empty string.
    EXPECT_EQ(list.FindReference("missing"), 0u);

    EXPECT_TRUE(list.Remove("a"));
    EXPECT_EQ(list.FindReference("a"), 3u);
    // `RemoveIt` removes only the item that it receives, not an equal one.
    KStringListItem equal("a", 3);
    EXPECT_FALSE(list.RemoveIt(equal));
    EXPECT_TRUE(list.RemoveIt(*list.GetItemAt(1)));
    EXPECT_EQ(Texts(list), KTexts{""});
    // The second call does nothing, because the list is already empty.
    list.RemoveLast();
    list.RemoveLast();
    EXPECT_EQ(list.GetCount(), 0);
}

TEST(StringList, SortAndFindEqualIgnoreCaseAndFindCaseSensitiveDoesNot)
{
    KStringList list;
    EXPECT_EQ(list.FindEqual("a"), nullptr);
    list.SetText("b~_~A~c");
    list.Sort();
    EXPECT_EQ(Texts(list), (KTexts{"_", "A", "b", "c"}));  // "A" counts as "a", which is after "_".
    for (int i = 0; i < list.GetCount(); ++i) EXPECT_EQ(*list.FindEqual(list[i].Upper()), list.GetItemAt(i));
    EXPECT_EQ(list.FindEqual("bb"), nullptr);
    EXPECT_EQ(list.FindEqual("z"), nullptr);

    list.SetText("a~b~c");
    EXPECT_EQ(*list.FindCaseSensitive("b"), list.GetItemAt(1));
    EXPECT_EQ(list.FindCaseSensitive("B"), nullptr);
}

TEST(StringList, CopiesDoNotChangeWithTheOriginal)
{
    KStringList source;
    source.Add("a", 5);
    KStringList copy(source);
    source[0] = "changed";
    EXPECT_EQ(Texts(copy), KTexts{"a"});
    EXPECT_EQ(copy.GetReferenceAt(0), 5u);
    copy = source;
    // Assigning the list to itself keeps its items.
    const KStringList& same = copy;
    copy = same;
    source.Clear();
    EXPECT_EQ(Texts(copy), KTexts{"changed"});
}

TEST(StringList, InsertAtKeepsListUnchangedIfMemoryRunsOut)
{
    KStringList list;
    // The list has space for 4 items, so a fifth item needs more memory.
    list.SetText("a~b~c~d");
    SetReallocHandler([](void*, size_t) -> void* { return nullptr; });
    const int position = list.InsertAt(0, "e", 0);
    SetReallocHandler(KZemDefaultMemoryAllocator().mReallocHandler);
    EXPECT_EQ(position, -1);
    EXPECT_EQ(Texts(list), (KTexts{"a", "b", "c", "d"}));
}
