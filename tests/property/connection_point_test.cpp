#include "zemfilesdk/property/connection_point.h"

#include <algorithm>
#include <functional>
#include <memory>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Point = KZemConnectionPoint;
using Points = std::vector<Point*>;

kZemConnectionType Type(int type)
{
    return kZemConnectionType(type);
}

Points SourcesOf(const Point& point)
{
    Points found;
    for (int i = 0; i < point.GetSrcCount(); ++i) found.push_back(point.GetSrc(i));
    return found;
}

Points DestinationsOf(const Point& point)
{
    Points found;
    for (int i = 0; i < point.GetDstCount(); ++i) found.push_back(point.GetDst(i));
    return found;
}

/// Five points that are called A to E, and a target. Each letter in `sources` makes the point with this name
/// a source of the target.
struct Letters {
    explicit Letters(const char* sources)
    {
        for (; *sources; ++sources) target.ConnectSrc(&Of(*sources), Type(5));
    }

    Point& Of(char letter) { return points[letter - 'A']; }

    std::string Sources()
    {
        std::string letters;
        for (Point* source : SourcesOf(target)) letters += char('A' + (source - points));
        return letters;
    }

    Point points[5];
    Point target;
};

/// Selects the connections for which a function returns true. Filters with the same key are equal.
///
/// `references` is the number of references to the filter. `questions` counts the calls of
/// `IsValidConnection`.
class Filter : public KZemConnectionPointFilter {
public:
    using Function = std::function<bool(Point*, int type)>;

    Filter(int key, Function passes) : mKey(key), mPasses(std::move(passes)) {}

    KZemConnectionPointFilter* Ref() override
    {
        ++references;
        return this;
    }
    void Unref() override { --references; }
    int GetUniqueId() const override { return 77; }
    bool IsValid(Point* point) const override { return mPasses(point, 0); }
    bool IsValidConnection(Point* point, kZemConnectionType type) const override
    {
        ++questions;
        return mPasses(point, type);
    }
    bool IsEqual(KZemConnectionPointFilter* other) const override
    {
        return other->GetUniqueId() == GetUniqueId() && static_cast<Filter*>(other)->mKey == mKey;
    }

    int references = 0;
    mutable int questions = 0;

private:
    int mKey;
    Function mPasses;
};

/// The action and the index that `ConnectNotify` receives.
using Notice = std::pair<Point::kConnectAction, int>;

/// Records each call of `ConnectNotify`. Returns false for the action `refused`.
class Recorder : public Point {
public:
    bool ConnectNotify(kConnectAction action, Point* point, int index, Point*, kZemConnectionType,
                       Point*) override
    {
        EXPECT_EQ(point, this);
        notices.emplace_back(action, index);
        if (onNotice) onNotice(action);
        return action != refused;
    }

    std::vector<Notice> notices;
    std::function<void(int action)> onNotice;
    int refused = -1;
};

/// A simple implementation of the same connections, for comparison. Each connection has an entry in the list
/// of its source and in that of its destination. Both entries have the same `number`.
struct Model {
    struct Entry {
        int other;
        int number;
        int type;
    };
    using List = std::vector<Entry>;

    static int FindLast(const List& list, int other)
    {
        for (int i = int(list.size()) - 1; i >= 0; --i)
            if (list[i].other == other) return i;
        return -1;
    }

    void Connect(int src, int srcIndex, int dst, int dstIndex, int type)
    {
        Insert(dsts[src], srcIndex, {dst, ++last, type});
        Insert(srcs[dst], dstIndex, {src, last, type});
    }

    static void Insert(List& list, int index, Entry entry)
    {
        list.insert(index < 0 || index >= int(list.size()) ? list.end() : list.begin() + index, entry);
    }

    void Disconnect(int dst, int srcIndex)
    {
        const Entry entry = srcs[dst][srcIndex];
        srcs[dst].erase(srcs[dst].begin() + srcIndex);
        List& list = dsts[entry.other];
        list.erase(
            std::find_if(list.begin(), list.end(), [&](const Entry& e) { return e.number == entry.number; }));
    }

    std::map<int, List> srcs, dsts;
    int last = 0;
};

void ExpectSameLists(Point* points, int count, Model& model, std::vector<std::unique_ptr<Filter>>& filters)
{
    for (int p = 0; p < count; ++p) {
        Point& point = points[p];
        Model::List found;
        for (int i = 0; i < point.GetSrcCount(); ++i)
            found.push_back({int(point.GetSrc(i) - points), 0, point.GetSrcType(i)});
        const auto same = [](const Model::Entry& a, const Model::Entry& b) {
            return a.other == b.other && a.type == b.type;
        };
        const Model::List& srcs = model.srcs[p];
        ASSERT_TRUE(std::equal(found.begin(), found.end(), srcs.begin(), srcs.end(), same))
            << "sources of " << p;
        found.clear();
        for (int i = 0; i < point.GetDstCount(); ++i)
            found.push_back({int(point.GetDst(i) - points), 0, point.GetDstType(i)});
        const Model::List& dsts = model.dsts[p];
        ASSERT_TRUE(std::equal(found.begin(), found.end(), dsts.begin(), dsts.end(), same))
            << "destinations of " << p;

        for (auto& filter : filters) {
            std::vector<std::pair<Point*, int>> expected, filtered;
            for (int i = 0; i < point.GetSrcCount(); ++i)
                if (filter->IsValidConnection(point.GetSrc(i), point.GetSrcType(i)))
                    expected.emplace_back(point.GetSrc(i), point.GetSrcType(i));
            for (int i = 0; i < point.GetSrcCount(filter.get()); ++i)
                filtered.emplace_back(point.GetSrc(i, filter.get()), point.GetSrcType(i, filter.get()));
            ASSERT_EQ(filtered, expected) << "filtered sources of " << p;
            expected.clear();
            filtered.clear();
            for (int i = 0; i < point.GetDstCount(); ++i)
                if (filter->IsValidConnection(point.GetDst(i), point.GetDstType(i)))
                    expected.emplace_back(point.GetDst(i), point.GetDstType(i));
            for (int i = 0; i < point.GetDstCount(filter.get()); ++i)
                filtered.emplace_back(point.GetDst(i, filter.get()), point.GetDstType(i, filter.get()));
            ASSERT_EQ(filtered, expected) << "filtered destinations of " << p;
        }
    }
}

}  // namespace

TEST(ConnectionPoint, SourcesAndDestinationsMatchModelAfterRandomChanges)
{
    // Applies the same random changes to connection points and to `Model`, a simple implementation. Both must
    // always have the same sources and destinations, with and without filters.

    // - `points`: the number of points.
    // - `steps`: half the number of changes.
    // - `targets`: the number of points that get sources.
    // - `checkEvery`: the number of changes between two comparisons.
    // - `grow`: the percentage of changes that add a connection, in the first half of the changes.
    const struct {
        int points, steps, targets, checkEvery, grow;
    } cases[] = {
        {6, 3000, 6, 1, 50},       // Connects the same points many times.
        {1500, 6000, 2, 250, 75},  // Long lists of sources.
        {40, 6000, 1, 250, 75},    // Connects the same points many times, with a long list of sources.
    };
    for (const auto& c : cases) {
        std::vector<std::unique_ptr<Filter>> filters;
        auto points = std::make_unique<Point[]>(c.points);
        Point* first = points.get();
        filters.push_back(std::make_unique<Filter>(1, [](Point*, int type) { return type == 1; }));
        filters.push_back(std::make_unique<Filter>(2, [=](Point* p, int) { return (p - first) % 3 != 0; }));
        filters.push_back(
            std::make_unique<Filter>(3, [=](Point* p, int t) { return (p - first + t) % 2 == 0; }));

        Model model;
        std::mt19937 random(20240);
        const auto below = [&](int n) { return n > 0 ? int(random() % unsigned(n)) : 0; };
        // Applies random changes to the points and to the model. In the second half of the steps, most
        // connections are removed again.
        for (int step = 0; step < 2 * c.steps; ++step) {
            const int dst = below(c.targets);
            const int src = below(c.points);
            Point& target = points[dst];
            const int count = target.GetSrcCount();
            // Both indices can be out of range.
            const int from = below(count + 1) - below(2);
            const int to = below(count + 1);
            const bool inRange = from >= 0 && from < count;
            if (below(100) < (step < c.steps ? c.grow : 5)) {
                const int type = below(3);
                const int srcIndex = below(2) ? -1 : below(points[src].GetDstCount() + 1);
                const int dstIndex = below(2) ? -1 : to;
                const bool made = Point::ConnectAt(&points[src], srcIndex, &target, dstIndex, Type(type));
                ASSERT_EQ(made, src != dst);
                if (made) model.Connect(src, srcIndex, dst, dstIndex, type);
            } else if (below(4) == 0) {
                const bool moved = target.MoveSrcAt(from, to);
                ASSERT_EQ(moved, inRange && to < count && from != to);
                if (moved) {
                    Model::List& list = model.srcs[dst];
                    const Model::Entry entry = list[from];
                    list.erase(list.begin() + from);
                    list.insert(list.begin() + to, entry);
                }
            } else if (below(3) == 0 && inRange) {
                const bool replaced = target.ReplaceSrcAt(from, &points[src]);
                ASSERT_EQ(replaced, src != dst);
                if (replaced) {
                    model.Disconnect(dst, from);
                    model.Connect(src, -1, dst, from, 0);
                }
            } else if (below(2) == 0) {
                ASSERT_EQ(target.DisconnectSrcAt(from), inRange);
                if (inRange) model.Disconnect(dst, from);
            } else {
                const int index = Model::FindLast(model.srcs[dst], src);
                ASSERT_EQ(points[src].DisconnectDst(&target), index >= 0);
                if (index >= 0) model.Disconnect(dst, index);
            }
            if (step % c.checkEvery == 0) {
                ASSERT_NO_FATAL_FAILURE(ExpectSameLists(first, c.points, model, filters)) << "step " << step;
            }
        }
        // Destroyed points don't refer to filters any more.
        points.reset();
        for (const auto& filter : filters) EXPECT_EQ(filter->references, 0);
    }
}

TEST(ConnectionPoint, ConnectingAndDisconnectingUpdatesBothPoints)
{
    Point a, b;
    EXPECT_FALSE(a.ConnectSrc(&a));
    EXPECT_FALSE(a.ConnectSrc(nullptr));
    EXPECT_FALSE(b.DisconnectSrc(&a));

    // Connect `a` to `b` twice, with different types.
    EXPECT_TRUE(b.ConnectSrc(&a, Type(5)));
    EXPECT_TRUE(a.ConnectDst(&b, Type(6)));
    EXPECT_THAT(SourcesOf(b), ElementsAre(&a, &a));
    EXPECT_THAT(DestinationsOf(a), ElementsAre(&b, &b));
    EXPECT_TRUE(b.DisconnectSrc(&a));
    // The last connection is removed, and the first one, with the type 5, remains.
    EXPECT_THAT(SourcesOf(b), ElementsAre(&a));
    EXPECT_EQ(b.GetSrcType(0), 5);
    EXPECT_EQ(a.GetDstType(0), 5);
    // These indices are out of range.
    EXPECT_EQ(b.GetSrcType(1), 0);
    EXPECT_EQ(b.GetSrc(-1), nullptr);

    Point closed;
    closed.SetDirection(Point::kAcceptDst);  // Accepts no sources.
    EXPECT_FALSE(closed.ConnectSrc(&a));
    EXPECT_FALSE(closed.DisconnectSrc(&a));
}

TEST(ConnectionPoint, DestroyedPointIsRemovedFromSourcesOfItsDestinations)
{
    Point targets[3];
    auto source = std::make_unique<Point>();
    for (Point& target : targets) ASSERT_TRUE(target.ConnectSrc(source.get()));
    targets[1].SetDirection(Point::kAcceptDst);  // Accepts no sources, so `DisconnectSrc` would fail.
    source.reset();
    for (Point& target : targets) EXPECT_EQ(target.GetSrcCount(), 0);
}

TEST(ConnectionPoint, OneSidedConnectionsAreListedOnlyByTheDestination)
{
    // `a` is connected to `b` and `c`, but doesn't list them as destinations, and isn't notified.
    auto a = std::make_unique<Recorder>();
    auto b = std::make_unique<Point>();
    Point c;
    b->SetDirection(Point::kAcceptSrc | Point::kOneSided);
    c.SetDirection(Point::kAcceptSrc | Point::kOneSided);
    EXPECT_TRUE(b->ConnectSrc(a.get()));
    EXPECT_TRUE(c.ConnectSrc(a.get()));
    EXPECT_EQ(b->GetSrcType(0), -128);  // `eZemConnectionOneSided` is 128, or -128 as a signed 8-bit number.
    EXPECT_EQ(a->GetDstCount(), 0);
    EXPECT_THAT(a->notices, IsEmpty());
    // Destroying `a` removes its connection to `c`, although `a` doesn't list this connection.
    b.reset();
    a.reset();
    EXPECT_EQ(c.GetSrcCount(), 0);
}

TEST(ConnectionPoint, SourcesCanBeMovedSwappedAndReplaced)
{
    // `before` and `after` are the sources of `target`, in order. Each letter is the name of a point.
    // `result` is whether the change succeeds.
    const struct {
        const char* before;
        std::function<bool(Letters&)> change;
        bool result;
        const char* after;
    } cases[] = {
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(0, 2); }, true, "BCAD"},
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(3, 1); }, true, "ADBC"},
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(1, 1); }, false, "ABCD"},
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(0, 4); }, false, "ABCD"},
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(&l.Of('D'), &l.Of('A')); }, true, "DABC"},
        {"ABCD", [](Letters& l) { return l.target.MoveSrcAt(&l.Of('E'), &l.Of('A')); }, false, "ABCD"},
        {"ABCD", [](Letters& l) { return l.target.SwapSrc(1, 3); }, true, "ADCB"},
        {"ABCD", [](Letters& l) { return l.target.SwapSrc(2, 1); }, true, "ACBD"},
        {"ABCD", [](Letters& l) { return l.target.SwapSrc(1, 1); }, true, "ABCD"},
        {"ABCD", [](Letters& l) { return l.target.SwapSrc(-1, 2); }, false, "ABCD"},
        {"ABC", [](Letters& l) { return l.target.ReplaceSrcAt(1, &l.Of('E')); }, true, "AEC"},
        {"ABC", [](Letters& l) { return l.target.ReplaceSrcAt(2, &l.Of('E')); }, true, "ABE"},
        {"ABC", [](Letters& l) { return l.target.ReplaceSrcAt(5, &l.Of('E')); }, true, "ABCE"},
        {"ABC", [](Letters& l) { return l.target.ReplaceSrcAt(-1, &l.Of('E')); }, false, "ABC"},
        {"ABC", [](Letters& l) { return l.target.ReplaceInSrc(&l.Of('D'), &l.Of('E')); }, false, "ABC"},
        {"ABC", [](Letters& l) { return l.target.ReplaceInSrc(&l.Of('B'), nullptr); }, false, "ABC"},
    };
    for (const auto& c : cases) {
        Letters letters(c.before);
        EXPECT_EQ(c.change(letters), c.result) << c.after;
        EXPECT_EQ(letters.Sources(), c.after);
    }

    // `Letters` connects its points with the type 5. The new connection doesn't get this type.
    Letters letters("ABC");
    ASSERT_TRUE(letters.target.ReplaceSrcAt(1, &letters.Of('E')));
    EXPECT_EQ(letters.target.GetSrcType(1), 0);
    EXPECT_EQ(letters.target.GetSrcType(2), 5);
}

TEST(ConnectionPoint, DestinationIsReplacedUnlessNewDestinationRefuses)
{
    Point source, a, b, other;
    Recorder c;
    source.ConnectDst(&a, Type(5));
    source.ConnectDst(&b, Type(9));
    c.ConnectSrc(&other);
    // Replace `a` by `c`, where `source` becomes the source at index 0.
    EXPECT_TRUE(source.ReplaceInDst(&a, &c, 0));
    EXPECT_THAT(DestinationsOf(source), ElementsAre(&c, &b));
    EXPECT_THAT(SourcesOf(c), ElementsAre(&source, &other));
    EXPECT_EQ(a.GetSrcCount(), 0);

    b.ConnectSrc(&other);
    c.refused = Point::kRequestSrc;  // `c` refuses new sources, so nothing changes.
    EXPECT_FALSE(source.ReplaceDstAt(1, &c));
    EXPECT_THAT(DestinationsOf(source), ElementsAre(&c, &b));
    EXPECT_THAT(SourcesOf(b), ElementsAre(&source, &other));
    EXPECT_EQ(b.GetSrcType(0), 9);
}

TEST(ConnectionPoint, BothPointsAreNotifiedAndCanRefuseConnection)
{
    Recorder a, b;
    Point other;
    b.ConnectSrc(&other);
    b.notices.clear();

    // The number in each notice is the index of the other point, or -1.
    b.ConnectSrc(&a);
    EXPECT_THAT(b.notices, ElementsAre(Notice(Point::kRequestSrc, -1), Notice(Point::kBeforeConnectSrc, -1),
                                       Notice(Point::kConnectedSrc, 1)));
    EXPECT_THAT(a.notices, ElementsAre(Notice(Point::kRequestDst, -1), Notice(Point::kBeforeConnectDst, -1),
                                       Notice(Point::kConnectedDst, 0)));
    a.notices.clear();
    b.notices.clear();
    b.MoveSrcAt(1, 0);
    EXPECT_THAT(b.notices, ElementsAre(Notice(Point::kBeforeMoveSrc, 1), Notice(Point::kMovedSrc, 0)));
    b.notices.clear();
    // Between the begin and the end of the replacement, `b` is disconnected from `a` and connected to
    // `other`.
    b.ReplaceInSrc(&a, &other);
    EXPECT_THAT(a.notices,
                ElementsAre(Notice(Point::kBeginReplaceDst, -1), Notice(Point::kBeforeDisconnectDst, 0),
                            Notice(Point::kDisconnectedDst, 0), Notice(Point::kEndReplaceDst, -1)));
    EXPECT_THAT(b.notices,
                ElementsAre(Notice(Point::kBeginReplaceSrc, -1), Notice(Point::kBeforeDisconnectSrc, 0),
                            Notice(Point::kDisconnectedSrc, 0), Notice(Point::kRequestSrc, -1),
                            Notice(Point::kBeforeConnectSrc, -1), Notice(Point::kConnectedSrc, 0),
                            Notice(Point::kEndReplaceSrc, -1)));

    a.refused = Point::kRequestDst;  // `a` refuses new destinations.
    EXPECT_FALSE(b.ConnectSrc(&a));
    EXPECT_FALSE(b.IsConnected(&a));
    EXPECT_FALSE(a.IsConnected(&b));
}

TEST(ConnectionPoint, ConnectNotifyCanDisconnectSourcesDuringDisconnectAllSrc)
{
    // `DisconnectAllSrc` starts with the last source. Just before this source is disconnected,
    // `ConnectNotify` disconnects the same source and the first one.
    Point sources[4];
    Recorder target;
    for (Point& source : sources) target.ConnectSrc(&source);
    target.onNotice = [&](int action) {
        if (action != Point::kBeforeDisconnectSrc) return;
        target.onNotice = nullptr;
        target.DisconnectSrc(&sources[0]);
        target.DisconnectSrc(&sources[3]);
    };
    target.DisconnectAllSrc();
    EXPECT_EQ(target.GetSrcCount(), 0);
    for (Point& source : sources) EXPECT_EQ(source.GetDstCount(), 0);
}

TEST(ConnectionPoint, ConnectNotifyCanDisconnectSourcesDuringMoveSrcAt)
{
    // Before `MoveSrcAt` moves a source, `ConnectNotify` disconnects source 0, which changes the indices.
    Point points[4];
    Recorder target;
    for (Point& source : points) target.ConnectSrc(&source);
    // `all` selects all sources. `target` stores them in a second list, which must be updated too.
    Filter all(0, [](Point*, int) { return true; });
    ASSERT_EQ(target.GetSrcCount(&all), 4);
    target.onNotice = [&](int action) {
        if (action == Point::kBeforeMoveSrc) target.DisconnectSrc(&points[0]);
    };
    // Source 1 is still moved to the end.
    EXPECT_TRUE(target.MoveSrcAt(1, 3));
    EXPECT_THAT(SourcesOf(target), ElementsAre(&points[2], &points[3], &points[1]));
    for (int i = 0; i < 3; ++i) EXPECT_EQ(target.GetSrc(i, &all), target.GetSrc(i));
    // This time, the source that should be moved is disconnected.
    target.ConnectSrc(&points[0]);
    EXPECT_FALSE(target.MoveSrcAt(3, 0));
    EXPECT_THAT(SourcesOf(target), ElementsAre(&points[2], &points[3], &points[1]));
}

TEST(ConnectionPoint, MoveSrcAtStillMovesToGivenIndexIfSourceThereIsDisconnected)
{
    // Before the source at index 3 is moved to index 1, `ConnectNotify` disconnects the source at index 1.
    Point points[4];
    Recorder target;
    for (Point& source : points) target.ConnectSrc(&source);
    target.onNotice = [&](int action) {
        if (action == Point::kBeforeMoveSrc) target.DisconnectSrc(&points[1]);
    };
    EXPECT_TRUE(target.MoveSrcAt(3, 1));
    EXPECT_THAT(SourcesOf(target), ElementsAre(&points[0], &points[3], &points[2]));
}

TEST(ConnectionPoint, ConnectNotifyCanDisconnectSourcesDuringSwapSrc)
{
    // `SwapSrc` moves two sources. After the first move, `ConnectNotify` disconnects another source, which
    // changes the indices.
    Point points[5];
    Recorder target;
    for (Point& source : points) target.ConnectSrc(&source);
    target.onNotice = [&](int action) {
        if (action == Point::kMovedSrc) target.DisconnectSrc(&points[0]);
    };
    EXPECT_TRUE(target.SwapSrc(1, 3));
    EXPECT_THAT(SourcesOf(target), ElementsAre(&points[3], &points[2], &points[1], &points[4]));
}

TEST(ConnectionPoint, EqualFiltersShareCachedResultsUntilSubConnectRemoveAll)
{
    // A point stores the connections that a filter selects, and uses them for equal filters too. `questions`
    // counts the calls of a filter, and `references` is 1 while a point stores its results.
    Letters letters("ABC");
    bool passesB = false;
    const auto passes = [&](Point* point, int) { return passesB || point != &letters.Of('B'); };
    Filter filter(1, passes), equal(1, passes);
    EXPECT_EQ(letters.target.GetSrcCount(&filter), 2);
    EXPECT_EQ(letters.target.GetSrc(1, &equal), &letters.Of('C'));
    EXPECT_EQ(equal.questions, 0);
    EXPECT_EQ(equal.references, 0);
    EXPECT_EQ(filter.references, 1);

    EXPECT_TRUE(letters.target.ConnectSrcAt(1, &letters.Of('D')));
    EXPECT_EQ(letters.target.GetSrc(1, &filter), &letters.Of('D'));
    EXPECT_EQ(filter.questions, 4);  // Called for A, B and C, and later for the new source D.

    // The filter would now select B too, but isn't called again until its results are removed.
    passesB = true;
    EXPECT_EQ(letters.target.GetSrcCount(&filter), 3);
    letters.target.SubConnectRemoveAll();
    EXPECT_EQ(filter.references, 0);
    EXPECT_EQ(letters.target.GetSrcCount(&filter), 4);
    letters.target.SubConnectRemoveAll();  // Needed because `filter` is destroyed before the point.
}

TEST(ConnectionPoint, PointUpdatesResultsOfHundredsOfFilters)
{
    // The point stores a list of sources for each filter. All lists must be updated when a source is added or
    // removed.
    std::vector<std::unique_ptr<Filter>> filters;
    Letters letters("A");
    for (int i = 0; i < 300; ++i) {
        filters.push_back(std::make_unique<Filter>(i, [](Point*, int) { return true; }));
        letters.target.GetSrcCount(filters.back().get());
    }
    letters.target.ConnectSrc(&letters.Of('B'));
    for (auto& filter : filters) ASSERT_EQ(letters.target.GetSrcCount(filter.get()), 2);
    letters.target.DisconnectSrc(&letters.Of('A'));
    for (auto& filter : filters) ASSERT_EQ(letters.target.GetSrc(0, filter.get()), &letters.Of('B'));
    letters.target.SubConnectRemoveAll();
}
