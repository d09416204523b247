#include "zemfilesdk/property/query.h"

#include "tests/property/tree_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

using Texts = std::vector<std::string>;

kZemConnectionType Type(int type)
{
    return kZemConnectionType(type);
}

/// Selects properties whose name begins with a given letter. Counts the calls of `IsValid` with a connection
/// type, and the existing queries.
class LetterQuery : public KZemQuery {
public:
    explicit LetterQuery(char letter) : mLetter(letter) { ++living; }

    int GetUniqueId() const override { return 77; }
    bool IsValid(const KZemProperty& property, kZemConnectionType) const override
    {
        ++questions;
        return IsValid(property);
    }
    bool IsValid(const KZemProperty& property) const override { return property.GetName()[0] == mLetter; }
    bool IsEqual(KZemQuery* other) const override
    {
        return other->GetUniqueId() == 77 && static_cast<LetterQuery*>(other)->mLetter == mLetter;
    }

    static int living;
    static int questions;

private:
    ~LetterQuery() override { --living; }

    char mLetter;
};

int LetterQuery::living = 0;
int LetterQuery::questions = 0;

/// Selects properties that have a source. Doesn't override `IsEqual`.
class ConnectedQuery : public KZemQuery {
public:
    bool IsValid(const KZemProperty& property, kZemConnectionType) const override
    {
        ++LetterQuery::questions;
        return IsValid(property);
    }
    bool IsValid(const KZemProperty& property) const override { return property.GetSrcPropertyCount() > 0; }
};

}  // namespace

class Query : public TreeFixture {
protected:
    Query() { LetterQuery::questions = 0; }
    ~Query() override
    {
        // Destroy the properties first: their cached lists keep queries alive.
        handle.Destroy();
        EXPECT_EQ(LetterQuery::living, 0);
    }

    /// Returns the names of the sources that the query selects, and releases the query.
    Texts GetSelectedSources(const KZemPropertyHandle& property, KZemQuery* query)
    {
        Texts names;
        for (int i = 0; i < property.GetSrcCount(query->GetFilter()); ++i)
            names.emplace_back(property.GetSrc(query->GetFilter(), i).GetName());
        query->Unref();
        return names;
    }
};

TEST_F(Query, ConnectionTypeQueryRequiresMatchInBothGroupsOfBits)
{
    // The bits of a connection type form two groups. The first group is 1 and 2, the second is 4, 8 and 16.
    // In each group, the type must have a bit that is also in the mask. If the mask has no bit in a group,
    // the type can have any bit of this group, but it must have one.
    const struct {
        int mask;
        int type;
        bool passes;
    } cases[] = {
        {0, 6, true},  {0, 17, true}, {0, 2, false}, {1, 2 | 4, false}, {1, 1 | 4, true},
        {1, 17, true}, {4, 5, true},  {4, 9, false}, {9, 9, true},      {9, 10, false},
    };
    for (const auto& c : cases) {
        KZemQuery* query = KZemQueryConnectionType::Create(Type(c.mask));
        EXPECT_EQ(query->IsValid(root, Type(c.type)), c.passes) << c.mask << ' ' << c.type;
        query->Unref();
    }
}

TEST_F(Query, QueriesAreEqualIfTheyHaveTheSameClassAndArguments)
{
    // `make` creates ten different queries. Each must be equal only to its counterpart from the second call.
    KZemQuery* a = new LetterQuery('a');
    KZemQuery* b = new LetterQuery('b');
    const auto make = [&] {
        return std::vector<KZemQuery*>{
            KZemQueryClassId::Create(kZemClassId()),
            KZemQueryIsA::Create(kZemClassId()),
            KZemQueryProperty::Create(),
            KZemQueryConnectionType::Create(Type(0)),
            KZemQueryConnectionType::Create(Type(1)),
            KZemQueryOperator::Create(a, eQueryAnd, b),
            KZemQueryOperator::Create(a, eQueryOr, b),
            KZemQueryOperator::Create(b, eQueryAnd, a),
            KZemUnaryQueryOperator::Create(a, eQueryNot),
            KZemUnaryQueryOperator::Create(b, eQueryNot),
        };
    };
    const std::vector<KZemQuery*> some = make();
    const std::vector<KZemQuery*> others = make();
    a->Unref();
    b->Unref();
    for (size_t i = 0; i < some.size(); ++i) {
        for (size_t j = 0; j < others.size(); ++j) {
            EXPECT_EQ(some[i]->IsEqual(others[j]), i == j) << i << ' ' << j;
            EXPECT_EQ(some[i]->GetFilter()->IsEqual(others[j]->GetFilter()), i == j) << i << ' ' << j;
        }
    }
    for (KZemQuery* query : some) query->Unref();
    for (KZemQuery* query : others) query->Unref();
}

TEST_F(Query, SelectsConnectedSourcesByNameConnectionTypeAndOperator)
{
    // "target" gets the sources "a1", "b root", "b1" and "a2". The first two have the connection type 5, and
    // the others have the type 9.
    KZemPropertyHandle target = handle.Add("target", DTDouble);
    KZemPropertyHandle elsewhere = KZemPropertyHandle::Create("b root", eZemNone);
    target.ConnectSrc(handle.Add("a1", DTDouble), Type(5));
    target.ConnectSrc(elsewhere, Type(5));
    target.ConnectSrc(handle.Add("b1", DTDouble), Type(9));
    target.ConnectSrc(handle.Add("a2", DTDouble), Type(9));

    // Selects names that begin with "a".
    KZemQuery* a = new LetterQuery('a');
    // Selects connections whose type contains the bit 8. The type 9 does, but 5 doesn't.
    KZemQuery* type = KZemQueryConnectionType::Create(Type(8));
    // `KZemQueryProperty` selects all sources except root properties such as "b root".
    EXPECT_EQ(GetSelectedSources(target, KZemQueryProperty::Create()), (Texts{"a1", "b1", "a2"}));
    EXPECT_EQ(GetSelectedSources(target, KZemQueryOperator::Create(a, eQueryAnd, type)), Texts{"a2"});
    EXPECT_EQ(GetSelectedSources(target, KZemQueryOperator::Create(a, eQueryOr, type)),
              (Texts{"a1", "b1", "a2"}));
    EXPECT_EQ(GetSelectedSources(target, KZemUnaryQueryOperator::Create(a, eQueryNot)),
              (Texts{"b root", "b1"}));
    // Unary operators other than "not" select nothing.
    EXPECT_EQ(GetSelectedSources(target, KZemUnaryQueryOperator::Create(a, eZemUnaryQueryOperator(1))),
              Texts());
    EXPECT_EQ(GetSelectedSources(target, KZemUnaryQueryOperator::Create(a, eZemUnaryQueryOperator(7))),
              Texts());
    // "b root" is a root property without an object. It counts neither as an object nor as a property.
    EXPECT_EQ(GetSelectedSources(target, KZemQueryClassId::Create(kZemClassId())), Texts());
    EXPECT_EQ(GetSelectedSources(target, KZemQueryIsA::Create(kZemClassId())), Texts());
    type->Unref();
    a->Unref();
    elsewhere.Destroy();
}

TEST_F(Query, IsKeptAliveByCachedListsAndOtherQueries)
{
    // A property caches the list of sources that a query has selected. The list refers to the query, so the
    // query must exist as long as the list.
    KZemPropertyHandle target = handle.Add("target", DTDouble);
    target.ConnectSrc(handle.Add("a", DTDouble), Type(5));
    target.ConnectSrc(handle.Add("b", DTDouble), Type(5));
    // `LetterQuery('a')` selects names that begin with "a". It counts the existing queries in `living`, and
    // the calls of `IsValid` in `questions`.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(GetSelectedSources(target, new LetterQuery('a')), Texts{"a"});
    }
    // The three queries are equal, so only the first of them had to check the two sources.
    EXPECT_EQ(LetterQuery::questions, 2);
    EXPECT_EQ(LetterQuery::living, 1);
    target.ClearConnectCache();
    EXPECT_EQ(LetterQuery::living, 0);

    KZemQuery* a = new LetterQuery('a');
    // The "not" operator keeps its operand alive.
    KZemQuery* notA = KZemUnaryQueryOperator::Create(a, eQueryNot);
    a->Unref();
    EXPECT_EQ(LetterQuery::living, 1);
    EXPECT_TRUE(notA->IsValid(root));
    notA->Unref();
    EXPECT_EQ(LetterQuery::living, 0);
}

TEST_F(Query, ResultsAreCachedEvenIfQueryClassDoesNotOverrideIsEqual)
{
    KZemPropertyHandle target = handle.Add("target", DTDouble);
    target.ConnectSrc(handle.Add("a", DTDouble), Type(5));
    // Selects properties that have a source. The class doesn't override `IsEqual`.
    KZemQuery* connected = new ConnectedQuery;
    // Selects the sources that have no source themselves.
    for (int i = 0; i < 3; ++i) {
        EXPECT_EQ(GetSelectedSources(target, KZemUnaryQueryOperator::Create(connected, eQueryNot)),
                  Texts{"a"});
    }
    // Only the first of the three operators had to check the source. `questions` counts these checks.
    EXPECT_EQ(LetterQuery::questions, 1);
    connected->Unref();
}

TEST_F(Query, IsValidCanReadConnectionsWhileThePropertyIsBeingConnected)
{
    KZemProperty source = Add("source");
    KZemProperty target = Add("target");
    source.ConnectDstProperty(Add("other"));
    // Selects properties that have a source.
    KZemQuery* connected = new ConnectedQuery;
    EXPECT_EQ(handle.Find("source", true).GetDstCount(connected->GetFilter()), 1);
    // Connecting updates the cached list of "source". For this, the query reads the connections of "target".
    EXPECT_TRUE(target.ConnectSrcProperty(source));
    EXPECT_EQ(target.GetSrcPropertyCount(), 1);
    connected->Unref();
}

TEST_F(Query, IsDestroyedWithTheLastCriteriaThatUsesIt)
{
    // Each `KZemCriteria` keeps its query alive. `LetterQuery::living` is the number of existing queries.
    KZemQuery* query = new LetterQuery('a');
    KZemCriteria criteria(query);
    query->Unref();
    {
        KZemCriteria copy(criteria);
        KZemCriteria assigned(new LetterQuery('b'));
        assigned.GetQuery()->Unref();
        EXPECT_EQ(LetterQuery::living, 2);
        // `assigned` was the last user of its old query.
        assigned = copy;
        EXPECT_EQ(LetterQuery::living, 1);
        // Assigning the object to itself keeps the query.
        assigned = *&assigned;
        EXPECT_EQ(assigned.GetQuery(), query);
    }
    EXPECT_EQ(LetterQuery::living, 1);
    criteria = KZemCriteria();
    EXPECT_EQ(criteria.GetQuery(), nullptr);
    EXPECT_EQ(LetterQuery::living, 0);
}
