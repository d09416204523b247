#include "zemfilesdk/property/events.h"

#include <functional>
#include <memory>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

using namespace zemsdk_vq_infra::kzemevents;
using testing::ElementsAre;

namespace {

struct Saved : KZemEvent<Saved> {
    static const char* ZemEventName() { return "TestSaved"; }
    int number = 0;
};

class Closed : public KZemEvent<Closed> {
    friend class KZemEvent<Closed>;
    static const char* ZemEventName() { return "TestClosed"; }
};

struct SavedElsewhere : KZemEvent<SavedElsewhere> {
    static const char* ZemEventName() { return "TestSaved"; }
};

struct Log {
    std::vector<std::string> lines;
};

class Listener : public KZemListener {
public:
    Listener(std::string name, Log& log) : mName(std::move(name)), mLog(log) {}

    void OnSaved(const Saved& event)
    {
        mLog.lines.push_back(mName + std::to_string(event.number));
        // Call a copy of the function, since the call can replace `onSaved`.
        if (const std::function<void()> call = onSaved) call();
    }
    void OnClosed(const Closed& event)
    {
        mLog.lines.push_back(mName + event.GetEventName());
        event.GetStatus().SetStatus(KZemEventStatus::tKZemEventStatusCode(3), "seen");
    }

    std::function<void()> onSaved;

private:
    std::string mName;
    Log& mLog;
};

}  // namespace

TEST(Events, HandlersOfTheEventClassAreCalledInOrderOfBinding)
{
    Log log;
    KZemEmitter emitter;
    emitter.EmitEvent(Saved());  // Calls nothing, since no handler is bound yet.
    Listener a("a", log), b("b", log);
    b.BindHandler(emitter, &Listener::OnSaved);
    a.BindHandler(emitter, &Listener::OnClosed);
    a.BindHandler(emitter, &Listener::OnSaved);

    Saved saved;
    saved.number = 7;
    emitter.EmitEvent(saved);
    const Closed closed;
    emitter.EmitEvent<KZemEventBase>(closed);
    // Each line contains the name of a listener, and the number or the name of the event.
    EXPECT_THAT(log.lines, ElementsAre("b7", "a7", "aTestClosed"));
    // `OnClosed` has set this status. Copies of the event contain it too.
    EXPECT_EQ(closed.GetStatus().GetStatusCode(), 3);
    EXPECT_EQ(Closed(closed).GetStatus().GetStatusMessage(), "seen");

    KZemEmitter copy(emitter);  // Doesn't copy the handlers.
    copy.EmitEvent(saved);
    EXPECT_EQ(log.lines.size(), 3u);
}

TEST(Events, HandlersAreDeletedWithListenerOrEmitter)
{
    Log log;
    Listener kept("k", log);
    KZemEmitter first;
    {
        auto second = std::make_unique<KZemEmitter>();
        Listener gone("g", log);
        gone.BindHandler(first, &Listener::OnSaved);
        gone.BindHandler(*second, &Listener::OnSaved);
        KZemEventHandler* stale = kept.BindHandler(*second, &Listener::OnSaved);
        KZemEventHandler* bound = kept.BindHandler(first, &Listener::OnSaved);
        // Neither call has an effect, since `bound` belongs to another emitter and another listener.
        second->RemoveListener(*bound);
        gone.Unbind(bound);
        second.reset();
        kept.Unbind(stale);  // Has no effect, since this handler was deleted with `second`.
    }
    first.EmitEvent(Saved());
    EXPECT_THAT(log.lines, ElementsAre("k0"));  // Only the listener `kept` is called.
}

TEST(Events, HandlersCanBeBoundAndUnboundDuringEmitEvent)
{
    // The listeners `a`, `b` and `c` are bound in this order. Then two events are sent, or only one if the
    // emitter is destroyed. When `b` receives the first event, it calls `change`.
    //
    // - `what`: what `change` does.
    // - `heard`: the listeners in the order in which they were called. "a0" is a call of `a` with an
    //   event whose `number` is 0.
    using Handlers = std::vector<KZemEventHandler*>;
    struct Stage {
        std::unique_ptr<KZemEmitter> emitter = std::make_unique<KZemEmitter>();
        Log log;
        Listener a{"a", log}, b{"b", log}, c{"c", log}, d{"d", log};
        Handlers handlers;
    };
    const struct {
        const char* what;
        std::function<void(Stage&)> change;
        std::vector<std::string> heard;
    } cases[] = {
        {"unbind b", [](Stage& s) { s.b.Unbind(s.handlers[1]); }, {"a0", "b0", "c0", "a0", "c0"}},
        {"unbind a", [](Stage& s) { s.a.Unbind(s.handlers[0]); }, {"a0", "b0", "c0", "b0", "c0"}},
        {"unbind c", [](Stage& s) { s.c.Unbind(s.handlers[2]); }, {"a0", "b0", "a0", "b0"}},
        {"unbind a, b and c",
         [](Stage& s) {
             s.b.Unbind(s.handlers[1]);
             s.a.Unbind(s.handlers[0]);
             s.c.Unbind(s.handlers[2]);
         },
         {"a0", "b0"}},
        {"bind d",
         [](Stage& s) { s.d.BindHandler(*s.emitter, &Listener::OnSaved); },
         {"a0", "b0", "c0", "d0", "a0", "b0", "c0", "d0"}},
        // `b` sends another event before `c` has received the first one. `b` is unbound during this event.
        {"send another event and unbind b",
         [](Stage& s) {
             s.b.onSaved = [&s] { s.b.Unbind(s.handlers[1]); };
             s.emitter->EmitEvent(Saved());
         },
         {"a0", "b0", "a0", "b0", "c0", "c0", "a0", "c0"}},
        {"destroy the emitter", [](Stage& s) { s.emitter.reset(); }, {"a0", "b0"}},
    };
    for (const auto& c : cases) {
        Stage stage;
        for (Listener* listener : {&stage.a, &stage.b, &stage.c})
            stage.handlers.push_back(listener->BindHandler(*stage.emitter, &Listener::OnSaved));
        stage.b.onSaved = [&] {
            stage.b.onSaved = nullptr;
            c.change(stage);
        };
        stage.emitter->EmitEvent(Saved());
        if (stage.emitter) stage.emitter->EmitEvent(Saved());
        EXPECT_EQ(stage.log.lines, c.heard) << "change: " << c.what;
    }
}

TEST(Events, EventClassesWithTheSameNameHaveTheSameId)
{
    struct First : KZemEvent<First> {
        static const char* ZemEventName() { return "TestFirst"; }
    };
    struct Second : KZemEvent<Second> {
        static const char* ZemEventName() { return "TestSecond"; }
    };
    // Ids start at 2. Each new name gets the next id.
    const int first = First::GetStaticTypeId();
    EXPECT_GE(first, 2);
    EXPECT_EQ(Second().GetTypeId(), first + 1);
    EXPECT_EQ(First().GetTypeId(), first);
    // Both classes have the name "TestSaved".
    EXPECT_EQ(SavedElsewhere::GetStaticTypeId(), Saved::GetStaticTypeId());

    Second::ForceTypeId(1000);
    EXPECT_EQ(Second().GetTypeId(), 1000);
}
