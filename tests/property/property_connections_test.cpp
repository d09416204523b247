#include "tests/property/tree_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

std::string SourcesOf(const KZemProperty& property)
{
    std::string names;
    for (int i = 0; i < property.GetSrcPropertyCount(); ++i) names += property.GetSrcProperty(i).GetName();
    return names;
}

std::string DestinationsOf(const KZemProperty& property)
{
    std::string names;
    for (int i = 0; i < property.GetDstPropertyCount(); ++i) names += property.GetDstProperty(i).GetName();
    return names;
}

}  // namespace

using PropertyConnections = TreeFixture;

TEST_F(PropertyConnections, ConnectedPropertiesListTheirSourcesAndDestinations)
{
    KZemProperty a = Add("a");
    KZemProperty b = Add("b");
    KZemProperty c = Add("c");
    EXPECT_TRUE(c.ConnectSrcProperty(a));
    EXPECT_TRUE(b.ConnectDstProperty(c));
    EXPECT_TRUE(c.ConnectSrcProperty(root));
    EXPECT_TRUE(a.ConnectDstProperty(b));
    // Each letter is the name of a property. The root property represents an object, so it isn't among the
    // source properties.
    EXPECT_EQ(SourcesOf(c), "ab");
    EXPECT_EQ(DestinationsOf(a), "cb");
    EXPECT_TRUE(c.IsConnectedSrcProperty(root));
    EXPECT_TRUE(b.IsConnectedDstProperty(c));
    EXPECT_FALSE(c.IsConnectedDstProperty(b));
    EXPECT_FALSE(c.GetSrcProperty(2).IsValid());

    EXPECT_TRUE(c.DisconnectSrcProperty(a));
    EXPECT_FALSE(c.DisconnectSrcProperty(a));
    EXPECT_TRUE(b.DisconnectDstProperty(c));
    EXPECT_EQ(SourcesOf(c), "");
    EXPECT_EQ(DestinationsOf(a), "b");
}

TEST_F(PropertyConnections, FindSrcPropertySearchesByNameFromGivenIndex)
{
    KZemProperty target = Add("target");
    const KZemProperty first = Add("a");
    const KZemProperty second = Add("a");
    for (const KZemProperty& source : {first, Add("b"), second}) target.ConnectSrcProperty(source);
    // The sources are "a", "b" and "a". The second argument is the index at which the search starts.
    EXPECT_EQ(target.FindSrcProperty("a"), first);
    EXPECT_EQ(target.FindSrcProperty("a", 1), second);
    EXPECT_FALSE(target.FindSrcProperty("a", 3).IsValid());
    EXPECT_FALSE(target.FindSrcProperty("A").IsValid());
    EXPECT_EQ(second.FindDstProperty("target"), target);
}

TEST_F(PropertyConnections, NewConnectionGetsDefaultFlagOfEachGroup)
{
    // The type of a connection consists of a flag from the first group (1 or 2), and a flag from the second
    // group (4, 8 or 16).
    KZemPropertyHandle target = handle.Add("target", DTDouble);
    KZemProperty(target).ConnectSrcProperty(Add("a"));
    for (const int mask : {1, 2, 4, 8, 16}) {
        // Selects the connections with this flag.
        KZemQuery* query = KZemQueryConnectionType::Create(kZemConnectionType(mask));
        // The defaults are eZemConnectionFirst2 (2) and eZemConnectionSecond1 (4).
        EXPECT_EQ(target.GetSrcCount(query->GetFilter()), mask == 2 || mask == 4) << mask;
        query->Unref();
    }
}

TEST_F(PropertyConnections, ConnectionsAreRemovedWhenPropertyIsDestroyed)
{
    KZemProperty a = Add("a");
    KZemProperty b = Add("b");
    KZemProperty c = Add("c");
    b.ConnectSrcProperty(a);
    b.ConnectSrcProperty(root);
    b.ConnectDstProperty(c);
    b.Destroy();
    EXPECT_EQ(DestinationsOf(a), "");
    EXPECT_EQ(SourcesOf(c), "");
    EXPECT_FALSE(b.IsValid());
}
