#include "zemfilesdk/shading/ui/ui_dependency.h"

#include <map>
#include <random>

#include "tests/shading/ui/interface_fixture.h"

using namespace zemsdk_vq_infra;

using UIDependency = InterfaceFixture;

TEST_F(UIDependency, RulesEnableWidgetIfWatchedWidgetHasRequiredValue)
{
    // "Switched" is enabled only while "Watched" has one of the values in "requires". "not" inverts this
    // rule. With "onebased", the choices of a list have the values 1, 2 and 3 instead of 0, 1 and 2. "Middle"
    // isn't a choice of the list, and is ignored.
    const Attributes mid{{"requires", "Middle|Mid|High"}};
    const struct {
        const char* kind;
        Attributes rule;
        /// Whether "Switched" is enabled while "Watched" has the value 0, 1, 2, 3 or 0.5.
        std::vector<bool> on;
    } cases[] = {
        {"Boolean", {{"requires", "true"}}, {false, true, true, true, true}},
        {"Boolean", {{"requires", "true"}, {"not", "true"}}, {true, false, false, false, false}},
        {"Boolean", {{"requires", "false"}}, {true, false, false, false, false}},
        {"Float", {{"requires", " 0.5x"}}, {false, false, false, false, true}},   // " 0.5x" is read as 0.5.
        {"Percent", {{"requires", "half"}}, {true, false, false, false, false}},  // "half" is read as 0.
        {"MappableFloat", {{"requires", "2"}, {"not", "true"}}, {true, true, false, true, true}},
        {"ChooseList", mid, {false, true, true, false, false}},
        {"ChooseList", {mid[0], {"onebased", "true"}}, {false, false, true, true, false}},
        // Invalid rules have no effect. The reasons are an unknown choice, an unsupported kind of widget, an
        // unknown value of "else", and an unknown widget.
        {"ChooseList", {{"requires", "Middle"}}, {true, true, true, true, true}},
        {"String", {{"requires", "true"}}, {true, true, true, true, true}},
        {"Boolean", {{"requires", "true"}, {"else", "vanish"}}, {true, true, true, true, true}},
        {"Boolean", {{"requires", "true"}, {"on", "Nothing"}}, {true, true, true, true, true}},
    };
    Set("Watched", 0.0);
    for (const auto& c : cases) {
        page = KZemUIDefinition::Create(manager, "Page");
        KZemObject* watched = Widget(page, c.kind, {{"id", "Watched"}});
        for (const char* choice : {"Low", "Mid", "High"}) Widget(watched, "Choice", {{"id", choice}});
        KZemObject* switched = Widget(page, "Color", {{"id", "Switched"}});
        Attributes rule{{"on", "Watched"}, {"else", "disable"}};
        rule.insert(rule.end(), c.rule.begin(), c.rule.end());
        Widget(switched, "Dependency", rule);
        Build();
        std::vector<bool> on;
        for (const double value : {0.0, 1.0, 2.0, 3.0, 0.5}) {
            Set("Watched", value);
            on.push_back(Node("Switched").View().IsEnabled());
        }
        EXPECT_EQ(on, c.on) << c.kind << ' ' << c.rule[0].second;
        builder.Destroy(ui);
    }
}

TEST_F(UIDependency, DetailsOfChoiceAreShownOrEnabledOnlyWhileChoiceIsSelected)
{
    // The widget "Depth" belongs to the choice "Advanced", which has the value 2. While another choice is
    // selected, the widget is hidden, or only disabled if the list is "fullyvisible".
    for (const bool fullyVisible : {false, true}) {
        page = KZemUIDefinition::Create(manager, "Page");
        KZemObject* list =
            Widget(page, "ChooseList", {{"id", "Mode"}, {"fullyvisible", fullyVisible ? "true" : ""}});
        for (const char* choice : {"Simple", "Usual", "Advanced"}) Widget(list, "Choice", {{"id", choice}});
        KZemObject* details = Widget(list, "ChoiceDetail", {{"id", "Advanced"}});
        Widget(Widget(details, "StackPanel", {{"id", "Panel"}}), "Float", {{"id", "Depth"}});
        // A `ChoiceDetail` outside of a list has no effect.
        Widget(Widget(page, "ChoiceDetail", {{"id", "Advanced"}}), "Float", {{"id", "Stray"}});
        Set("Mode", 0);
        Build();
        for (const int mode : {0, 2, 1}) {
            Set("Mode", mode);
            const RecordingView& depth = Node("Depth").View();
            EXPECT_EQ(depth.IsVisible(), fullyVisible || mode == 2);
            EXPECT_EQ(depth.IsEnabled(), !fullyVisible || mode == 2);
            EXPECT_TRUE(Node("Stray").View().IsVisible());
        }
        builder.Destroy(ui);
    }
}

TEST_F(UIDependency, RuleDisablesWidgetIfWatchedPropertyIsDestroyed)
{
    // "Size" is disabled while "On" is true, and also if "On" no longer exists.
    Widget(page, "Boolean", {{"id", "On"}});
    KZemObject* size = Widget(page, "Float", {{"id", "Size"}});
    Widget(size, "Dependency", {{"on", "On"}, {"requires", "true"}, {"not", "true"}, {"else", "disable"}});
    Set("On", false);
    Build();
    EXPECT_TRUE(Node("Size").View().IsEnabled());
    object->FindProperty("On").Destroy();
    // The rule must not watch this new property instead of the destroyed one.
    Set("Other", false);
    Node("On").UpdateDependencies();
    EXPECT_FALSE(Node("Size").View().IsEnabled());
}

TEST_F(UIDependency, RandomWidgetsAreShownOrEnabledOnlyWhileTheirConditionIsTrue)
{
    // Builds random user interfaces and changes random values. After each change, each widget must be shown
    // or enabled as its rule requires. At most one rule affects each widget: its own, that of its panel, or
    // that of a choice in a list.
    std::mt19937 random(7);
    const auto number = [&](int count) { return int(random() % unsigned(count)); };
    constexpr int kChoices = 3;
    struct Rule {
        std::string watched;
        /// One bit for each value of the watched widget.
        int accepted;
        bool hides;
    };
    for (int round = 0; round < 40; ++round) {
        object = KZemObject::Create(manager, "Object");
        page = KZemUIDefinition::Create(manager, "Page");
        const int widgets = 5 + number(40);
        // The rule that affects each widget.
        std::map<std::string, Rule> reached;
        std::map<std::string, int> values;
        std::vector<bool> isList;
        const auto change = [&](int i) {
            const std::string name = "W" + std::to_string(i);
            values[name] = number(isList[i] ? kChoices : 2);
            if (isList[i])
                Set(name, values[name]);
            else
                Set(name, values[name] == 1);
        };
        for (int i = 0; i < widgets; ++i) {
            isList.push_back(number(2));
            change(i);
        }
        // Each panel contains the next few widgets.
        for (int i = 0; i < widgets;) {
            const bool panel = number(3) == 0;
            KZemObject* parent = page;
            if (panel) parent = Widget(page, "StackPanel", {{"id", "Panel"}});
            const int watched = number(widgets);
            Rule rule{"W" + std::to_string(watched), 0, number(2) == 1};
            Attributes attributes{{"on", rule.watched}, {"else", rule.hides ? "hidden" : "disable"}};
            const bool isNot = number(2);
            if (isNot) attributes.emplace_back("not", "true");
            if (isList[watched]) {
                rule.accepted = 1 + number((1 << kChoices) - 1);
                std::string required;
                for (int choice = 0; choice < kChoices; ++choice)
                    if (rule.accepted >> choice & 1) required += "|Choice" + std::to_string(choice);
                attributes.emplace_back("requires", required.substr(1));
                if (number(3) == 0) {
                    attributes.emplace_back("onebased", "true");
                    rule.accepted <<= 1;
                }
            } else {
                rule.accepted = 1 + number(2);
                attributes.emplace_back("requires", rule.accepted == 2 ? "true" : "false");
            }
            if (isNot) rule.accepted = ~rule.accepted;
            const bool ruled = number(4) != 0;
            const int end = panel ? std::min(widgets, i + 1 + number(5)) : i + 1;
            KZemObject* last = parent;
            for (; i < end; ++i) {
                const std::string name = "W" + std::to_string(i);
                last = Widget(panel && number(2) ? last : parent, isList[i] ? "ChooseList" : "Boolean",
                              {{"id", name}});
                for (int choice = 0; isList[i] && choice < kChoices; ++choice)
                    Widget(last, "Choice", {{"id", "Choice" + std::to_string(choice)}});
                if (ruled) {
                    reached[name] = rule;
                } else if (isList[i]) {
                    const int choice = number(kChoices);
                    KZemObject* details =
                        Widget(last, "ChoiceDetail", {{"id", "Choice" + std::to_string(choice)}});
                    Widget(details, "Float", {{"id", "Detail of " + name}});
                    reached["Detail of " + name] = {name, 1 << choice, true};
                }
            }
            if (ruled) Widget(panel ? parent : last, "Dependency", attributes);
        }
        Build();
        for (int changes = 0; changes < 30; ++changes) {
            for (const auto& [name, rule] : reached) {
                const RecordingView& view = Node(name).View();
                // Whether the watched widget has an accepted value.
                const bool on = rule.accepted >> values[rule.watched] & 1;
                ASSERT_EQ(view.IsVisible(), !rule.hides || on) << "round " << round << ", widget " << name;
                ASSERT_EQ(view.IsEnabled(), rule.hides || on) << "round " << round << ", widget " << name;
            }
            change(number(widgets));
        }
        builder.Destroy(ui);
    }
}

TEST_F(UIDependency, RulesThatTriggerEachOtherTerminate)
{
    // Each widget has two rules for each widget, including itself.
    constexpr int widgets = 12;
    for (int i = 0; i < widgets; ++i) {
        const std::string name = "W" + std::to_string(i);
        Set(name, true);
        KZemObject* widget = Widget(page, "Boolean", {{"id", name}});
        for (int rule = 0; rule < 2 * widgets; ++rule)
            Widget(widget, "Dependency",
                   {{"on", "W" + std::to_string(rule % widgets)}, {"requires", "true"}, {"else", "disable"}});
    }
    Build();
    Set("W3", false);
    // "W3" also has a rule for its own value, so it has disabled itself.
    EXPECT_FALSE(Node("W3").View().IsEnabled());
}

TEST_F(UIDependency, LongChainOfRulesDoesNotOverflowStack)
{
    constexpr int widgets = 5'000;
    for (int i = 0; i < widgets; ++i) {
        const std::string name = "W" + std::to_string(i);
        KZemObject* widget = Widget(page, "Boolean", {{"id", name}});
        if (i > 0)
            Widget(widget, "Dependency",
                   {{"on", "W" + std::to_string(i - 1)}, {"requires", "true"}, {"else", "disable"}});
    }
    // Only "W0" has a value. A rule disables its widget if the watched widget has no value.
    Set("W0", true);
    Build();
    EXPECT_TRUE(Node("W1").View().IsEnabled());
    // Each rule is applied at least once, however long the chain is.
    EXPECT_FALSE(Node("W4999").View().IsEnabled());
    Set("W0", false);
    EXPECT_FALSE(Node("W1").View().IsEnabled());
}
