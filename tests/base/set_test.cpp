#include "zemfilesdk/base/set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <random>

#include "zemfilesdk/base/memory.h"

namespace zemsdk_vq_infra {
namespace {

using testing::ElementsAre;
using testing::Pair;

std::vector<std::pair<size_t, size_t>> Entries(const KSet& set)
{
    std::vector<std::pair<size_t, size_t>> entries(static_cast<size_t>(set.GetCount()));
    for (int i = 0; i < set.GetCount(); ++i) {
        entries[i].second = set.GetFromIndex(i, &entries[i].first);
    }
    return entries;
}

TEST(Set, MatchesStdMultimapForRandomOperations)
{
    // A `KSet` maps keys to references, which are numbers. A key can have several entries. `Get` returns the
    // reference of one of them, and `Remove` must remove the same entry.
    std::mt19937 random(7);
    KSet set(3);
    std::multimap<size_t, size_t> expected;
    for (int step = 0; step < 20000; ++step) {
        const size_t key = random() % 200;
        const auto range = expected.equal_range(key);
        int index = -2;
        const size_t reference = set.Get(key, &index);
        if (range.first == range.second) {
            EXPECT_EQ(reference, 0u);
            EXPECT_EQ(index, -1);
            EXPECT_FALSE(set.Remove(key));
            EXPECT_FALSE(set.SetItem(key, 1));
        } else {
            size_t found = 0;
            EXPECT_EQ(set.GetFromIndex(index, &found), reference);
            EXPECT_EQ(found, key);
            const auto entry = std::find_if(range.first, range.second,
                                            [reference](const auto& e) { return e.second == reference; });
            ASSERT_NE(entry, range.second);
            if (random() % 3 != 0) {
                EXPECT_TRUE(set.Remove(key));
                expected.erase(entry);
                continue;
            }
        }
        set.Add(key, static_cast<size_t>(step) + 1);
        expected.emplace(key, static_cast<size_t>(step) + 1);
        ASSERT_EQ(set.GetCount(), static_cast<int>(expected.size()));
    }
    auto entries = Entries(set);
    EXPECT_TRUE(std::is_sorted(entries.begin(), entries.end(),
                               [](const auto& a, const auto& b) { return a.first < b.first; }));
    std::sort(entries.begin(), entries.end());
    EXPECT_EQ(entries, (std::vector<std::pair<size_t, size_t>>(expected.begin(), expected.end())));
}

TEST(Set, EntryWithReferenceZeroCountsAsMissing)
{
    // `Get` returns the reference of a key, or 0 if the key is missing.
    KSet set;
    set.Add(4, 0);
    EXPECT_EQ(set.Get(4), 0u);
    EXPECT_FALSE(set.Remove(4));
    EXPECT_EQ(set.GetCount(), 1);
    // However, the entry exists, so `SetItem` can change its reference.
    EXPECT_TRUE(set.SetItem(4, 9));
    EXPECT_EQ(set.Get(4), 9u);
    // Indices that are out of range are rejected.
    EXPECT_FALSE(set.RemoveFromIndex(1));
    EXPECT_TRUE(set.RemoveFromIndex(0));
    size_t key = 77;
    EXPECT_EQ(set.GetFromIndex(0, &key), 0u);
    EXPECT_EQ(key, 77u);
}

TEST(Set, SwapsKeysWithReferencesAndRemovesEntriesByReference)
{
    // Each entry consists of a key and its reference.
    KSet set;
    set.Add(1, 10);
    set.Add(2, 5);
    set.Swap();  // The entries are now sorted by their new keys.
    EXPECT_THAT(Entries(set), ElementsAre(Pair(5, 2), Pair(10, 1)));

    set.Add(11, 2);
    // Removes both entries with the reference 2.
    EXPECT_TRUE(set.RemoveItem(2));
    EXPECT_FALSE(set.RemoveItem(2));
    EXPECT_THAT(Entries(set), ElementsAre(Pair(10, 1)));
}

TEST(Set, CopyConstructorAndAssignmentsKeepEntries)
{
    KSet set(2);
    for (size_t key = 5; key > 0; --key) {
        set.Add(key, key * 10);
    }
    KSet copy(set);
    copy.Remove(1);
    copy = *&copy;  // Assigns the set to itself.
    EXPECT_EQ(copy.GetCount(), 4);
    set = copy;
    EXPECT_EQ(Entries(set), Entries(copy));
}

TEST(Set, KeepsEntriesWhenMemoryRunsOut)
{
    KSet set(1);
    KCharPtrSet texts(1);
    set.Add(1, 1);
    texts.Add("a", 1);
    SetReallocHandler([](void*, size_t) -> void* { return nullptr; });
    EXPECT_THROW(set.Add(2, 2), std::bad_alloc);
    EXPECT_THROW(texts.Add("b", 2), std::bad_alloc);
    SetReallocHandler(std::realloc);
    EXPECT_EQ(set.Get(1), 1u);
    EXPECT_EQ(texts.Get("a"), 1u);
}

TEST(CharPtrSet, IgnoresCaseUnlessSetToCaseSensitive)
{
    for (const bool caseSensitive : {false, true}) {
        KCharPtrSet set;
        set.SetCaseSensitive(caseSensitive);
        set.Add("abc", 1);
        EXPECT_EQ(set.Get("ABC"), caseSensitive ? 0u : 1u);
        set.Add("ABD", 2);
        // If case matters, uppercase letters sort before lowercase ones, so "ABD" comes first.
        const char* first = nullptr;
        EXPECT_EQ(set.GetFromIndex(0, &first), caseSensitive ? 2u : 1u);
        EXPECT_STREQ(first, caseSensitive ? "ABD" : "abc");
    }
}

TEST(CharPtrSet, StoresSortedCopiesOfKeys)
{
    // All keys are added from the same buffer, which changes afterwards.
    KCharPtrSet set(2);
    std::string key = "m";
    for (const char letter : std::string("qgcxmab")) {
        key[0] = letter;
        set.Add(key.c_str(), static_cast<size_t>(letter));
    }
    key[0] = '?';
    int index = 0;
    EXPECT_EQ(set.Get("m", &index), size_t('m'));
    EXPECT_EQ(index, 4);            // After "a", "b", "c" and "g".
    set[index] = 0;                 // Changes the reference of "m".
    EXPECT_FALSE(set.Remove("m"));  // `Remove` ignores entries with the reference 0.
    set.RemoveFromIndex(index);
    EXPECT_TRUE(set.Remove("x"));
    EXPECT_EQ(set.Get("x", &index), 0u);
    EXPECT_EQ(index, -1);
    // Indices that are out of range are ignored.
    set.RemoveFromIndex(index);
    set.RemoveFromIndex(set.GetCount());

    std::string order;
    for (int i = 0; i < set.GetCount(); ++i) {
        const char* text = nullptr;
        set.GetFromIndex(i, &text);
        order += text;
    }
    EXPECT_EQ(order, "abcgq");
}

}  // namespace
}  // namespace zemsdk_vq_infra
