#include "zemfilesdk/base/red_black_tree.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <new>
#include <random>
#include <set>

#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {
namespace {

using testing::ElementsAre;

using Tree = KRedBlackTree<KValue<int>, KZemLessCompare<int>>;

template <typename CONTAINER>
std::vector<int> Keys(const CONTAINER& container)
{
    std::vector<int> keys;
    for (auto it = container.Begin(); it != container.End(); ++it) {
        keys.push_back(it->GetKey());
    }
    return keys;
}

TEST(RedBlackTree, StaysBalancedAndMatchesStdSetForRandomKeys)
{
    // After each step, `IsSane` checks the structure of the tree, and `expected` contains the same keys as
    // the tree. `records` contains the address of each record, which must never change.
    std::mt19937 random(11);
    // With few different keys, the tree is often empty. With many, the tree becomes deep.
    for (const unsigned int range : {4u, 30u, 2000u}) {
        Tree tree;
        std::set<int> expected;
        std::map<int, const Tree::RecordType*> records;
        for (int step = 0; step < 6000; ++step) {
            const int key = static_cast<int>(random() % range);
            if (random() % 2) {
                const auto result = tree.Insert(key);
                EXPECT_EQ(result.mSecond, expected.insert(key).second);
                const auto* known = records.emplace(key, result.mFirst).first->second;
                ASSERT_EQ(known, result.mFirst) << "records keep their address";
            } else {
                EXPECT_EQ(tree.Remove(key), static_cast<int>(expected.erase(key)));
                records.erase(key);
            }
            ASSERT_TRUE(tree.IsSane()) << "range " << range << ", step " << step;

            const auto found = expected.find(key);
            ASSERT_EQ(tree.Find(key), found == expected.end() ? nullptr : records[key]);
            const auto next = expected.upper_bound(key);
            ASSERT_EQ(tree.UpperBound(key), next == expected.end() ? nullptr : records[*next]);
        }
        EXPECT_EQ(Keys(tree), std::vector<int>(expected.begin(), expected.end()));
        EXPECT_EQ(tree.Minimum()->GetKey(), *expected.begin());
        EXPECT_EQ(tree.Maximum()->GetKey(), *expected.rbegin());

        Tree copy(tree);
        EXPECT_TRUE(copy.IsSane());
        while (!copy.Empty()) {
            copy.Remove(copy.Minimum()->GetKey());
            ASSERT_TRUE(copy.IsSane());
        }
        EXPECT_EQ(tree.GetSize(), static_cast<int>(expected.size()));
    }
}

TEST(Map, EmptyMapFindsAndRemovesNothing)
{
    KMap<int, int> map;
    EXPECT_EQ(map.Find(1), nullptr);
    EXPECT_EQ(map.UpperBound(1), nullptr);
    EXPECT_EQ(map.Minimum(), nullptr);
    EXPECT_EQ(map.Maximum(), nullptr);
    EXPECT_EQ(map.Remove(1), 0);
    EXPECT_TRUE(map.Begin() == map.End());
    EXPECT_TRUE(map.Empty());
}

TEST(Map, InsertKeepsExistingValueOfKey)
{
    // `Insert` returns a pair: the record of the key, and whether this record is new.
    KMap<KString, KString, KZemMapKStringCompare> map;
    EXPECT_TRUE(map.Insert("b", "first").mSecond);
    const auto again = map.Insert("b", "second");
    EXPECT_FALSE(again.mSecond);
    EXPECT_STREQ(again.mFirst->GetValue(), "first");
    // The operator `[]` inserts missing keys with an empty value.
    EXPECT_TRUE(map["a"].IsEmpty());
    map["a"] = "new";
    EXPECT_STREQ(map.Minimum()->GetValue(), "new");
    EXPECT_EQ(map.GetSize(), 2);
}

TEST(Map, CopiesHaveTheirOwnValues)
{
    // The values of this map are sets. Changing a set in the copy must not change the original.
    KMap<const char*, KSet2<int>, KCharCompare> map;
    map["abc"].Insert(1);
    map["ABC"].Insert(2);
    auto copy = map;
    copy["abc"].Insert(3);
    EXPECT_THAT(Keys(map.Find("abc")->GetValue()), ElementsAre(1));
    EXPECT_STREQ(copy.Begin()->GetKey(), "ABC");
    map = copy;
    EXPECT_THAT(Keys(map.Maximum()->GetValue()), ElementsAre(1, 3));
}

TEST(Set2, EqualityIgnoresOrderOfInsertion)
{
    KSet2<int> a, b;
    for (int i = 0; i < 50; ++i) {
        a.Insert(i);
        b.Insert(49 - i);
    }
    EXPECT_TRUE(a == b);
    b.Remove(20);
    EXPECT_TRUE(a != b);
    b.Insert(50);
    EXPECT_TRUE(a != b);
}

TEST(RedBlackTree, AssignmentEmptiesTargetAndInsertKeepsMapIfMemoryRunsOut)
{
    static int left;
    KMap<int, KString> map;
    for (int i = 0; i < 20; ++i) {
        map.Insert(i, "text");
    }
    KMap<int, KString> target(map);
    left = 7;  // Only 7 more allocations succeed.
    SetMallocHandler([](size_t size) { return left-- > 0 ? std::malloc(size) : nullptr; });
    EXPECT_THROW(target = map, std::bad_alloc);
    EXPECT_THROW((KMap<int, KString>(map)), std::bad_alloc);
    EXPECT_THROW(map.Insert(20, "more"), std::bad_alloc);
    SetMallocHandler(std::malloc);
    // The failed assignment leaves `target` empty. `map` is unchanged.
    EXPECT_TRUE(target.Empty());
    EXPECT_EQ(map.GetSize(), 20);
    EXPECT_EQ(map.Maximum()->GetKey(), 19);
}

TEST(Map, ConstIteratorVisitsKeysInOrderOfCustomComparison)
{
    struct Descending {
        int operator()(int a, int b) { return b - a; }
    };
    using Map = KMap<int, int, Descending>;
    Map map;
    for (const int key : {2, 3, 1}) map[key] = key;
    std::vector<int> keys;
    for (Map::ConstIteratorType it = map.Begin(); it != map.End(); ++it) keys.push_back(it->GetKey());
    EXPECT_THAT(keys, ElementsAre(3, 2, 1));
}

}  // namespace
}  // namespace zemsdk_vq_infra
