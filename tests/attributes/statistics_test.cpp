/*
 * Checks that a statistics object rejects invalid item indices and that its copies stay
 * independent of the original. A derived struct fills the item list from its constructor, and a
 * helper reads it back by index, so that whole lists, including repeated names, can be compared at
 * once.
 */
#include "zemfilesdk/attributes/statistics.h"

#include <utility>

using namespace zemsdk_vq_infra;

namespace {

struct Counts : KZemStatistics {
    Counts(std::initializer_list<std::pair<const char*, int>> items)
    {
        for (const auto& [name, count] : items) AppendItem(name, count);
    }
    using KZemStatistics::AddItem;
};

using Items = std::vector<std::pair<std::string, int>>;

Items List(const KZemStatistics& statistics)
{
    Items items;
    KString name;
    int count = 0;
    // The loop ends when `GetItemPair` returns false for the index after the last item. Each name
    // is copied into a `std::string`, so `name` can be reused.
    for (int i = 0; statistics.GetItemPair(i, name, count); ++i) items.emplace_back(name.Buffer(), count);
    return items;
}

}  // namespace

TEST(Statistics, GetItemPairFailsForInvalidIndexAndKeepsArguments)
{
    Counts counts = {{"Model", 3}};
    KString name = "kept";
    int count = 7;
    EXPECT_FALSE(counts.AddItem(name, count));  // The base class adds nothing, so index 1 stays invalid.
    for (const int index : {-1, 1}) EXPECT_FALSE(counts.GetItemPair(index, name, count));
    EXPECT_STREQ(name, "kept");
    EXPECT_EQ(count, 7);
}

TEST(Statistics, CopiesKeepItemsAfterOriginalIsReset)
{
    Counts source = {{"Model", 3}, {"Model", 2}};
    Counts longer = {{"a", 1}, {"b", 2}, {"c", 3}};
    KZemStatistics& assigned = longer;
    const KZemStatistics constructed(source);
    // The target holds three items and receives two, so a leftover item would show up in the
    // comparison below.
    assigned = source;
    source.Reset();
    assigned = std::as_const(longer);  // Self-assignment: `assigned` refers to `longer`.
    EXPECT_EQ(source.GetNbItems(), 0);
    const Items expected = {{"Model", 3}, {"Model", 2}};
    EXPECT_EQ(List(assigned), expected);
    EXPECT_EQ(List(constructed), expected);
}
