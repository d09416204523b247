#include "zemfilesdk/shading/ui/ui_builder.h"

#include <functional>

#include "tests/shading/ui/interface_fixture.h"

using namespace zemsdk_vq_infra;

namespace {

/// Records the events of a user interface. Also calls `reaction` when a script should run.
class Host : public kzemevents::KZemListener {
public:
    explicit Host(KZemUIInstance& ui)
    {
        BindHandler(ui, &Host::OnScript);
        BindHandler(ui, &Host::OnUpdate);
    }

    std::vector<std::string> events;
    std::function<void()> reaction = [] {};

private:
    void OnScript(const KZemScriptEvent& event)
    {
        events.push_back(std::string(event.mNode->GetName()) + " " + event.mScript.Buffer());
        reaction();
    }
    void OnUpdate(const KZemUIUpdateEvent&) { events.push_back("update"); }
};

int CountNodes(const KZemUINode& node)
{
    int count = 0;
    for (int i = 0; i < node.GetChildren().GetCount(); ++i) count += 1 + CountNodes(*node.GetChildren()[i]);
    return count;
}

}  // namespace

using UIBuilder = InterfaceFixture;

TEST_F(UIBuilder, BuildCreatesNodeForEachWidgetAndDestroyDestroysNodes)
{
    // The panel "Coat" contains the color "Tint" and the checkbox "Coat", which contains the number "Gloss".
    KZemObject* panel = Widget(page, "StackPanel", {{"id", "Coat"}});
    Widget(panel, "Color", {{"id", "Tint"}});
    Widget(Widget(panel, "Boolean", {{"id", "Coat"}}), "Float", {{"id", "Gloss"}});
    Build();
    ASSERT_EQ(root.GetChildren().GetCount(), 1);
    const KZemUINode& coat = *root.GetChildren()[0];
    ASSERT_EQ(coat.GetChildren().GetCount(), 2);
    EXPECT_EQ(coat.GetChildren()[0]->GetName(), "Tint");
    EXPECT_EQ(Node("Gloss").GetParentNode(), coat.GetChildren()[1]);
    EXPECT_EQ(&coat.GetUIDefinition(), panel);
    EXPECT_EQ(coat.GetZemObject(), object);
    // The panel and the checkbox have the same name. `FindNode` ignores panels.
    EXPECT_EQ(&Node("Coat"), coat.GetChildren()[1]);
    EXPECT_FALSE(ui->FindNode("Nothing"));

    // `Build` fails, because the root already has an interface.
    EXPECT_FALSE(builder.Build(*page, *object, root));
    // `Destroy` destroys all descendants of the root and their views, children first. Afterwards, the root
    // can get a new interface.
    builder.Destroy(ui);
    EXPECT_EQ(RecordingNode::destroyed, (std::vector<std::string>{"Tint", "Gloss", "Coat", "Coat"}));
    EXPECT_EQ(RecordingView::deleted, 4);
    Build();
    EXPECT_EQ(CountNodes(root), 4);
}

TEST_F(UIBuilder, NodesAreBoundToPropertyWithTheirName)
{
    const KZemProperty diffuse = KZemProperty::Create(object, "Diffuse", DTCompound);
    const KZemProperty red = KZemProperty::Create(diffuse, "Red", DTDouble);
    const KZemProperty size = KZemProperty::Create(object, "Size", DTDouble);

    // Nodes also find properties of objects that are connected to `object` or to one of its properties. If
    // `object` has a property with the same name, that of the connected object is preferred. But an object
    // that is connected to `object` itself is ignored if other objects use it too.
    KZemObject* texture = KZemObject::Create(manager, "Texture");
    const KZemProperty scale = KZemProperty::Create(texture, "Scale", DTDouble);
    KZemProperty(diffuse).ConnectSrcObject(texture);
    KZemObject::Create(manager, "Other")->ConnectSrcObject(texture);
    KZemObject* own = KZemObject::Create(object, "Own");
    const KZemProperty ownSize = KZemProperty::Create(own, "Size", DTDouble);
    KZemObject* shared = KZemObject::Create(object, "Shared");
    KZemProperty::Create(shared, "Weight", DTDouble);
    KZemObject::Create(manager, "Other")->ConnectSrcObject(shared);

    // The id of each widget, and the property that its node must find. An invalid property means none.
    const struct {
        const char* id;
        KZemProperty property;
    } cases[] = {{"Diffuse", diffuse}, {"Diffuse|Red", red},       {"Diffuse|Scale", scale},
                 {"Size", ownSize},    {"Weight", KZemProperty()}, {"Red", KZemProperty()}};
    for (const auto& c : cases) Widget(page, "Float", {{"id", c.id}});
    Build();
    for (const auto& c : cases) EXPECT_EQ(Node(c.id).GetProperty(), c.property) << c.id;
    EXPECT_NE(ownSize, size);
}

TEST_F(UIBuilder, DecalImageWidgetFindsPropertyOfConnectedBitmap)
{
    // The image of a decal is a property of the object that is connected to "decApp_diffuse". At first, there
    // is no such object.
    KZemProperty diffuse = KZemProperty::Create(object, "decApp_diffuse", DTReference);
    Widget(page, "ImageFileReference", {{"id", "unifiedbitmap_Bitmap"}});
    Build();
    EXPECT_FALSE(Node("unifiedbitmap_Bitmap").GetProperty().IsValid());
    builder.Destroy(ui);

    KZemObject* bitmap = KZemObject::Create(manager, "Bitmap");
    // The property is found although its full name is "Maps|unifiedbitmap_Bitmap".
    const KZemProperty file = KZemProperty::Create(KZemProperty::Create(bitmap, "Maps", DTCompound),
                                                   "unifiedbitmap_Bitmap", DTString);
    diffuse.ConnectSrcObject(bitmap);
    Build();
    EXPECT_EQ(Node("unifiedbitmap_Bitmap").GetProperty(), file);
    EXPECT_EQ(file.GetLabel(), "Decal Image File");
}

TEST_F(UIBuilder, BuildTerminatesIfConnectionsFormCycles)
{
    KZemObject* panel = Widget(page, "StackPanel", {{"id", "Panel"}});
    KZemObject* inner = Widget(panel, "StackPanel", {{"id", "Inner"}});
    // The panels contain each other.
    inner->ConnectSrcObject(panel);
    // The object and its texture are connected to each other.
    KZemObject* texture = KZemObject::Create(manager, "Texture");
    KZemProperty::Create(object, "Map", DTReference).ConnectSrcObject(texture);
    KZemProperty::Create(texture, "Input", DTReference).ConnectSrcObject(object);
    Build();
    EXPECT_EQ(CountNodes(root), 2);
}

TEST_F(UIBuilder, BuildIgnoresWidgetsThatAreNestedTooDeeply)
{
    // Each panel contains the next one, and each property has the next one as a child.
    KZemObject* parent = page;
    KZemProperty property = object->GetRootProperty();
    for (int i = 0; i < 2'000; ++i) {
        parent = Widget(parent, "StackPanel", {});
        property = KZemProperty::Create(property, "P", DTCompound);
    }
    Build();
    // The limit is 256 levels.
    EXPECT_EQ(CountNodes(root), 256);
}

TEST_F(UIBuilder, InstanceForwardsEventsOfItsNodes)
{
    Widget(page, "Button", {{"id", "Go"}, {"OnPaint", "draw()"}});
    Widget(page, "Button", {{"id", "Stay"}});
    Build();
    KZemUINode& go = Node("Go");
    // Records the events that the instance `ui` sends.
    Host host(*ui);
    go.OnPaint(nullptr);
    // "Stay" has no script for `OnPaint`, so this call sends no event.
    Node("Stay").OnPaint(nullptr);
    Node("Stay").EmitEvent(KZemUIUpdateEvent());
    EXPECT_EQ(host.events, (std::vector<std::string>{"Go draw()", "update"}));

    // Nodes can exist longer than the instance.
    ui->Destroy();
    go.OnPaint(nullptr);
    EXPECT_EQ(host.events.size(), 2u);
}

TEST_F(UIBuilder, BuilderInstanceAndNodesMayBeDestroyedInAnyOrder)
{
    // Destroys the parts of a user interface in different orders. The test only checks that nothing crashes.
    enum EStep { eBuilder, eInstance, eInstanceByBuilder, eRoot, eObject, eDescription };
    // Destroy the objects outside of callbacks, while a script runs, or while a rule hides a widget.
    enum EPlace { eOutside, eInScript, eInRule };
    const std::vector<EStep> orders[] = {
        {eBuilder, eInstance, eRoot},          {eInstance, eBuilder, eRoot},
        {eInstanceByBuilder, eBuilder, eRoot}, {eRoot, eInstanceByBuilder, eBuilder},
        {eRoot, eBuilder, eInstance},          {eObject, eDescription, eInstanceByBuilder, eRoot, eBuilder},
    };
    for (const auto& order : orders) {
        for (const EPlace place : {eOutside, eInScript, eInRule}) {
            // Skip the case that a rule destroys the object whose change has triggered the rule.
            if (place == eInRule && order[0] == eObject) continue;
            object = KZemObject::Create(manager, "Object");
            page = KZemUIDefinition::Create(manager, "Page");
            Set("Gloss", true);
            KZemObject* gloss = Widget(page, "Boolean", {{"id", "Gloss"}, {"OnPaint", "close()"}});
            Widget(gloss, "Dependency", {{"on", "Gloss"}, {"requires", "true"}, {"else", "hidden"}});
            auto* ownBuilder = new KZemUIBuilder;
            auto* ownRoot = new RecordingNode;
            KZemUIInstance* instance = ownBuilder->Build(*page, *object, *ownRoot);
            Host host(*instance);
            host.reaction = [&] {
                for (const EStep step : order) {
                    switch (step) {
                        case eBuilder:
                            delete ownBuilder;
                            break;
                        case eInstance:
                            instance->Destroy();
                            break;
                        case eInstanceByBuilder:
                            ownBuilder->Destroy(instance);
                            break;
                        case eRoot:
                            ownRoot->Destroy();
                            break;
                        case eObject:
                            object->Destroy();
                            break;
                        case eDescription:
                            gloss->Destroy(), page->Destroy();
                            break;
                    }
                    if (order[0] != eObject) Set("Gloss", false);
                }
            };
            if (place == eOutside) host.reaction();
            if (place == eInScript) instance->FindNode("Gloss")->OnPaint(nullptr);
            if (place == eInRule) {
                RecordingView::whenSwitched = host.reaction;
                Set("Gloss", false);
            }
        }
    }
}

TEST_F(UIBuilder, BuildCreatesNewInterfaceAfterHostDestroysOldOne)
{
    Widget(page, "Float", {{"id", "Gloss"}});
    Build();
    ui->Destroy();
    root.RecursiveDelete();
    Build();
    EXPECT_TRUE(ui->FindNode("Gloss"));
}
