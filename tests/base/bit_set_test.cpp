#include "zemfilesdk/base/bit_set.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {
namespace {

using testing::HasSubstr;

KBitSet Make(const std::set<int>& bits)
{
    KBitSet set;
    for (const int bit : bits) {
        set.SetBit(bit);
    }
    return set;
}

std::set<int> Bits(const KBitSet& set)
{
    std::set<int> bits;
    bool wanted = true;
    int found = -1;
    int start = 0;
    while (!set.ForEachBit_FindNextSetBit(found, nullptr, &start, nullptr, &wanted)) {
        bits.insert(found);
        start = found + 1;
    }
    EXPECT_EQ(set.GetBitCount(), static_cast<int>(bits.size()));
    EXPECT_EQ(set.GetFirstSetBit(), bits.empty() ? -1 : *bits.begin());
    return bits;
}

std::string Statistics(const KBitSet& set)
{
    KString text;
    set.PrintStatistics(text);
    return text.Buffer();
}

TEST(BitSet, SetBitAndApplyOpMatchStdSetForRandomBits)
{
    // Combines two random sets of bits with each operation, and compares the results with those of
    // `std::set`.
    std::mt19937 random(3);
    for (int round = 0; round < 400; ++round) {
        std::set<int> bits[2];
        KBitSet sets[2];
        for (int i = 0; i < 2; ++i) {
            // In half of the rounds, the bits are close together. In the others, there are large gaps between
            // them.
            const int spread = round % 2 ? 300 : 20000;
            for (int count = static_cast<int>(random() % 40); count > 0; --count) {
                const int bit = static_cast<int>(random() % spread);
                bits[i].insert(bit);
                sets[i].SetBit(bit);
                EXPECT_TRUE(sets[i].GetBit(bit));
            }
            ASSERT_EQ(Bits(sets[i]), bits[i]);
        }
        for (const kBitwiseOperation op : {eBitwiseAnd, eBitwiseAndNot, eBitwiseOr, eBitwiseXor}) {
            // Calculate the expected result without `KBitSet`.
            std::set<int> expected;
            for (const int bit : bits[0]) {
                const bool both = bits[1].count(bit) != 0;
                if (op == eBitwiseOr || both == (op == eBitwiseAnd)) {
                    expected.insert(bit);
                }
            }
            for (const int bit : bits[1]) {
                if (op == eBitwiseOr || (op == eBitwiseXor && !bits[0].count(bit))) {
                    expected.insert(bit);
                }
            }
            // `result` shares its memory with `sets[0]`, which must not change.
            KBitSet result(sets[0]);
            result.ApplyOp(op, sets[1]);
            ASSERT_EQ(Bits(result), expected) << "round " << round << ", operation " << op;
            ASSERT_EQ(Bits(sets[0]), bits[0]);
            ASSERT_EQ(Bits(sets[1]), bits[1]);
        }
    }
}

TEST(BitSet, NearbyBitsShareASegmentAndDistantBitsDoNot)
{
    // A set stores its bits in segments. The gaps between the segments need no memory.
    // `MemUsage` is 16 bytes for a new set. Otherwise, it is 32 bytes, plus 20 for each segment and 4 for
    // each group of 32 bits in it. In the second case, the segment has 10 groups: 32 + 20 + 10 * 4 = 92.
    const struct {
        std::vector<int> bits;
        const char* statistics;
    } cases[] = {
        {{}, "SegmentsCount:0, BitsCount:0, MemUsage:16 bytes"},
        {{5, 300}, "SegmentsCount:1, BitsCount:2, MemUsage:92 bytes"},
        {{5, 300, 5000}, "SegmentsCount:2, BitsCount:3, MemUsage:116 bytes"},
        {{5000, 5}, "SegmentsCount:2, BitsCount:2, MemUsage:80 bytes"},
    };
    for (const auto& c : cases) {
        KBitSet set;
        for (const int bit : c.bits) {
            set.SetBit(bit);
        }
        EXPECT_THAT(Statistics(set), HasSubstr(c.statistics));
    }
}

TEST(BitSet, ApplyOpCanCombineASetWithItselfOrItsCopy)
{
    // "And" and "or" don't change the set. "And not" and "xor" remove all of its bits.
    const std::set<int> bits = {1, 700, 9000};
    const struct {
        kBitwiseOperation op;
        bool empties;
    } cases[] = {{eBitwiseAnd, false}, {eBitwiseOr, false}, {eBitwiseAndNot, true}, {eBitwiseXor, true}};
    for (const auto& c : cases) {
        KBitSet set = Make(bits);
        const KBitSet copy(set);
        set.ApplyOp(c.op, copy);
        EXPECT_EQ(Bits(set), c.empties ? std::set<int>() : bits) << c.op;
        set = copy;
        set.ApplyOp(c.op, set);
        EXPECT_EQ(Bits(set), c.empties ? std::set<int>() : bits) << c.op;
        EXPECT_EQ(Bits(copy), bits);
    }
}

TEST(BitSet, FindFirstUnsetBitSearchesFromStartToLastStoredBit)
{
    // `ForEachBit_FindFirstUnsetBit` returns false if it finds an unset bit. Its second argument is the index
    // at which the search starts, or null for bit 0.
    KBitSet set;
    for (int bit = 0; bit < 32; ++bit) {
        set.SetBit(bit);
    }
    int found = -1;
    // Only bits 0 to 31 are stored, and all of them are set. The search doesn't include the bits after them.
    EXPECT_TRUE(set.ForEachBit_FindFirstUnsetBit(&found, nullptr, nullptr, nullptr));
    // Bit 2000 is stored too now, so the search includes the gap before it.
    set.SetBit(2000);
    EXPECT_FALSE(set.ForEachBit_FindFirstUnsetBit(&found, nullptr, nullptr, nullptr));
    EXPECT_EQ(found, 32);
    int start = 40;
    EXPECT_FALSE(set.ForEachBit_FindFirstUnsetBit(&found, &start, nullptr, nullptr));
    EXPECT_EQ(found, 40);
}

TEST(BitSet, PrintsBitsInGroupsOf32)
{
    // `Print` writes a "1" or "0" for each bit, beginning with bit 0.
    KString text;
    Make({2}).Print(text);
    EXPECT_THAT(text.Buffer(), testing::EndsWith(" bytes {\n00100000000000000000000000000000\n}"));

    KString part;
    int start = 30;
    int end = 40;
    Make({31, 33, 5000}).ForEachBit_PrintBit(&part, &start, &end, nullptr);
    // Bits 30 to 40 are requested. They are in two groups of 32, so all bits of these groups are printed:
    // bits 0 to 63.
    EXPECT_EQ(std::string(part.Buffer()), std::string(31, '0') + "101" + std::string(30, '0'));
}

TEST(BitSet, FindNextSetBitIgnoresSetBitsBeforeStart)
{
    int bit = 5000;
    int found = -1;
    bool wanted = true;
    // The third and fourth arguments are the bits at which the search starts and ends. The function returns
    // false if it finds a bit with the value `wanted`.
    EXPECT_FALSE(Make({1, 5000}).ForEachBit_FindNextSetBit(found, nullptr, &bit, &bit, &wanted));
    EXPECT_EQ(found, 5000);
}

TEST(BitSet, StoresThousandsOfBitsAndIgnoresNegativeIndices)
{
    // Each case sets `count` bits at intervals of `step`, first with large gaps between the bits, then with
    // small ones.
    const struct {
        int count, step;
    } cases[] = {{20000, 1000}, {5000, 32}};
    for (const auto& c : cases) {
        KBitSet set;
        for (int i = 0; i < c.count; ++i) {
            set.SetBit(i * c.step);
        }
        set.SetBit(-1);
        EXPECT_EQ(set.GetBitCount(), c.count);
        EXPECT_TRUE(set.GetBit((c.count - 1) * c.step));
        // Neither case sets the bit 500.
        EXPECT_FALSE(set.GetBit(c.count * c.step) || set.GetBit(500) || set.GetBit(-1));
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
