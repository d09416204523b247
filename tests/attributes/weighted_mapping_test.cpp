/*
 * Checks a table of weighted relations that is stored twice, once for each set of elements, and
 * the map object that holds such a table between two geometries. The tests read each set into
 * nested vectors and compare them with expected values. `Normalize` is also compared with a plain
 * search-based implementation on random tables, where both start from equal copies.
 */
#include "zemfilesdk/attributes/weighted_mapping.h"

#include <cmath>
#include <random>

#include "tests/attributes/manager_fixture.h"
#include "zemfilesdk/attributes/geometry_weighted_map.h"
#include "zemfilesdk/geometry/geometry.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr auto kSource = KZemWeightedMapping::eSource;
constexpr auto kDestination = KZemWeightedMapping::eDestination;

using Side = std::vector<std::vector<std::pair<int, double>>>;

// Keeps the stored order of the relations, so comparisons of the result also check that order.
Side Read(const KZemWeightedMapping& mapping, KZemWeightedMapping::ESet set)
{
    Side side(mapping.GetElementCount(set));
    for (int e = 0; e < mapping.GetElementCount(set); ++e) {
        for (int r = 0; r < mapping.GetRelationCount(set, e); ++r) {
            side[e].emplace_back(mapping.GetRelation(set, e, r).mIndex,
                                 mapping.GetRelation(set, e, r).mWeight);
        }
    }
    return side;
}

// Reference for `Normalize`. It scales the relations of each element in `set` and copies every new
// weight to the relation that points back from the other set. If a pair is related several times,
// each search finds the same reciprocal relation, so that one ends up with the last weight and the
// others keep their old weights.
void NormalizeBySearching(KZemWeightedMapping& mapping, KZemWeightedMapping::ESet set, bool absolute)
{
    const auto other = set == kSource ? kDestination : kSource;
    for (int e = 0; e < mapping.GetElementCount(set); ++e) {
        // The sum has to be read before the inner loop, which overwrites the weights it is made
        // of.
        const double sum = mapping.GetRelationSum(set, e, absolute);
        for (int r = 0; r < mapping.GetRelationCount(set, e); ++r) {
            // The binding refers to the stored relation, so assigning `weight` changes the
            // mapping.
            auto& [index, weight] = mapping.GetRelation(set, e, r);
            // For the weights 1 and -3, the sum is -2 and the results are -0.5 and 1.5. With
            // `absolute`, the sum is 4 and they are 0.25 and 0.75.
            weight = sum == 0 ? 0 : absolute ? std::abs(weight / sum) : weight / sum;
            const int reciprocal = mapping.GetRelationIndex(other, index, e);
            // The index is negative if no relation points back, for example after a host has
            // changed an index in one set only.
            if (reciprocal >= 0) mapping.GetRelation(other, index, reciprocal).mWeight = weight;
        }
    }
}

using GeometryWeightedMap = ManagerFixture;

}  // namespace

TEST(WeightedMapping, AddStoresRelationInBothSetsIfIndicesAreValid)
{
    KZemWeightedMapping mapping(2, 3);  // 2 source elements and 3 destination elements.
    // Only the first and the last of these relations have valid indices.
    for (const auto& [from, to] : {std::pair(0, 2), {2, 0}, {0, 3}, {-1, 0}, {0, -1}, {0, 1}}) {
        mapping.Add(from, to, to * 0.25);
    }
    // For each element of a set, `Read` returns the related elements of the other set, with their weights.
    EXPECT_EQ(Read(mapping, kSource), (Side{{{2, 0.5}, {1, 0.25}}, {}}));
    EXPECT_EQ(Read(mapping, kDestination), (Side{{}, {{0, 0.25}}, {{0, 0.5}}}));
    EXPECT_EQ(mapping.GetRelationIndex(kSource, 0, 1), 1);
    EXPECT_EQ(mapping.GetRelationIndex(kSource, 0, 5), -1);
    EXPECT_EQ(mapping.GetRelationCount(kSource, 2), 0);

    // A negative count gives an empty set, and the remaining source element loses its relations.
    mapping.Reset(1, -1);
    EXPECT_EQ(Read(mapping, kSource), Side(1));
    EXPECT_EQ(Read(mapping, kDestination), Side());
}

TEST(WeightedMapping, NormalizeDividesWeightsByTheirSum)
{
    // With `absolute`, the absolute values of the weights are used. If the sum is 0, the weights become 0.
    const struct {
        double first, second;
        bool absolute;
        double newFirst, newSecond;
    } cases[] = {
        {1, 3, false, 0.25, 0.75}, {2, -2, false, 0, 0}, {2, -2, true, 0.5, 0.5}, {1, -3, false, -0.5, 1.5}};
    for (const auto& c : cases) {
        KZemWeightedMapping mapping(1, 2);
        mapping.Add(0, 0, c.first);
        mapping.Add(0, 1, c.second);
        mapping.Normalize(kSource, c.absolute);
        EXPECT_EQ(Read(mapping, kSource), (Side{{{0, c.newFirst}, {1, c.newSecond}}}));
        EXPECT_EQ(Read(mapping, kDestination), (Side{{{0, c.newFirst}}, {{0, c.newSecond}}}));
    }
}

TEST(WeightedMapping, NormalizeMatchesSimpleImplementationForRandomMappings)
{
    std::mt19937 random(1);
    const auto below = [&](int limit) { return int(random() % unsigned(limit)); };
    for (int round = 0; round < 400; ++round) {
        // With so few elements, some pairs are related several times.
        const int counts[] = {1 + below(6), 1 + below(6)};
        KZemWeightedMapping mapping(counts[0], counts[1]);
        // The weights are whole numbers from -4 to 4, so sums of exactly 0 occur as well.
        for (int i = below(30); i > 0; --i) mapping.Add(below(counts[0]), below(counts[1]), below(9) - 4);
        // Hosts can change the index of a relation in only one of the sets, even to an invalid index.
        for (const auto set : {kSource, kDestination}) {
            // The new index is between -1 and 7, but a set has at most 6 elements. Element 0
            // exists in every round, though it may have no relations.
            if (below(2) && mapping.GetRelationCount(set, 0))
                mapping.GetRelation(set, 0, 0).mIndex = below(9) - 1;
        }
        KZemWeightedMapping expected = mapping;
        // The two lowest bits of `round` select the set and the `absolute` flag, so each of the
        // four combinations is tested 100 times.
        const auto set = round & 1 ? kSource : kDestination;
        mapping.Normalize(set, round & 2);
        NormalizeBySearching(expected, set, round & 2);
        ASSERT_EQ(Read(mapping, kSource), Read(expected, kSource)) << round;
        ASSERT_EQ(Read(mapping, kDestination), Read(expected, kDestination)) << round;
    }
}

TEST_F(GeometryWeightedMap, SetValuesReturnsOldMappingAndClonesGetCopies)
{
    KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(manager, "map");
    EXPECT_EQ(map->TypedClone(nullptr, KZemObject::eDeepClone)->GetValues(), nullptr);

    auto* values = new KZemWeightedMapping(1, 1);
    values->Add(0, 0, 0.5);
    EXPECT_EQ(map->SetValues(values), nullptr);
    // Returning null here matters, because a caller that deletes the returned mapping would
    // otherwise delete the one still in use.
    EXPECT_EQ(map->SetValues(values), nullptr);  // Already the current mapping.
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemGeometryWeightedMap* clone = map->TypedClone(nullptr, type);
        ASSERT_NE(clone->GetValues(), values);
        EXPECT_EQ(Read(*clone->GetValues(), kDestination), (Side{{{0, 0.5}}}));
    }
    // The caller owns the old mapping.
    const std::unique_ptr<KZemWeightedMapping> taken(map->SetValues(nullptr));
    EXPECT_EQ(taken.get(), values);
}

TEST_F(GeometryWeightedMap, IsDestroyedWithItsDestinationGeometry)
{
    KZemGeometry* from = KZemGeometry::Create(manager, "from");
    KZemGeometry* to = KZemGeometry::Create(manager, "to");
    // The map is created inside `to`, which makes this geometry the destination. The source is
    // connected to the map separately.
    KZemGeometryWeightedMap* map = KZemGeometryWeightedMap::Create(to, "map");
    map->ConnectSrcObject(from);
    EXPECT_EQ(map->GetSourceGeometry(), from);
    EXPECT_EQ(map->GetDestinationGeometry(), to);
    to->Destroy();
    EXPECT_EQ(CountLiving<KZemGeometryWeightedMap>(), 0);
    EXPECT_EQ(from->GetDstObjectCount(), 0);  // The source geometry is no longer connected to a map.
}
