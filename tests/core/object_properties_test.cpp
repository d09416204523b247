// Tests of the notifications, the connections and the inherited properties of objects.

#include <functional>
#include <utility>

#include "tests/core/registered_object.h"
#include "tests/core/stand_in.h"

using namespace zemsdk_vq_infra;

namespace {

using Texts = std::vector<std::string>;

/// Writes each notification to `log`, and refuses the one that equals `refused`.
class Recorder : public RegisteredObject {
public:
    using RegisteredObject::RegisteredObject;

    static inline Texts log;
    static inline std::string refused;

private:
    bool Record(const std::string& notice)
    {
        log.push_back(notice);
        return notice != refused;
    }

    /// Writes "dst: before connect, Src" if a function for sources, such as `ConnectSrcObject`, connects the
    /// object "dst". Functions for destinations result in "Dst".
    bool ConnecNotify(const KZemConnectEvent& event) override
    {
        KZemObject::ConnecNotify(event);
        EXPECT_EQ(event.GetSrc().GetZemObject()->GetNameOnly(), "src");
        EXPECT_EQ(event.GetDst().GetZemObject()->GetNameOnly().Left(3), "dst");
        const char* const events[] = {"request to connect",    "before connect",    "after connect",
                                      "request to disconnect", "before disconnect", "after disconnect"};
        return Record(GetName() + std::string(": ") + events[event.GetType()] +
                      (event.GetDirection() == eZemConnectDirectionSrc ? ", Src" : ", Dst"));
    }
    bool PropertyNotify(eZemPropertyNotify type, KZemProperty* property) override
    {
        KZemObject::PropertyNotify(type, property);
        const char* const events[] = {": before Set of ", ": after Set of ", ": before Get of "};
        return Record(GetName() + std::string(events[type]) + property->GetName().Buffer());
    }
    void PropertyAdded(KZemProperty* property) override
    {
        Record(std::string("added ") + property->GetName().Buffer());
    }
    void PropertyRemoved(KZemProperty* property) override
    {
        Record(std::string("removed ") + property->GetName().Buffer());
    }
};

}  // namespace

class ObjectProperties : public RegisteredObjectFixture {
protected:
    ObjectProperties()
    {
        Recorder::log.clear();
        Recorder::refused.clear();
    }

    Recorder* MakeRecorder(const char* name)
    {
        return RegisteredObject::Create<Recorder>(*manager, "KZemNode", name);
    }

    /// Returns the log and clears it.
    Texts TakeLog() { return std::exchange(Recorder::log, {}); }
};

TEST_F(ObjectProperties, ConnectionChangesNotifySourceBeforeDestination)
{
    Recorder* src = MakeRecorder("src");
    Recorder* dst = MakeRecorder("dst");
    KZemProperty from = KZemProperty::Create(src, "from", DTDouble);
    KZemProperty to = KZemProperty::Create(dst, "to", DTDouble);
    TakeLog();

    // Both objects are notified of the request, and before and after the change. `functions` is "Src" for
    // functions for sources, such as `ConnectSrcObject`, and "Dst" for those for destinations.
    const auto list = [](const std::string& change, const std::string& functions) {
        Texts notices;
        for (const std::string step : {"request to ", "before ", "after "}) {
            for (const std::string name : {"src: ", "dst: "})
                notices.push_back(name + step + change + ", " + functions);
        }
        return notices;
    };
    const struct {
        std::function<bool()> change;
        Texts log;
    } cases[] = {
        {[&] { return dst->ConnectSrcObject(src); }, list("connect", "Src")},
        {[&] { return src->DisconnectDstObject(dst); }, list("disconnect", "Dst")},
        {[&] { return from.ConnectDstProperty(to); }, list("connect", "Dst")},
        {[&] { return to.DisconnectSrcProperty(from); }, list("disconnect", "Src")},
    };
    for (const auto& c : cases) {
        EXPECT_TRUE(c.change());
        EXPECT_EQ(TakeLog(), c.log);
    }
    // The objects aren't connected, but are notified of the attempt.
    EXPECT_FALSE(dst->DisconnectSrcObject(src));
    EXPECT_EQ(TakeLog(), list("disconnect", "Src"));
}

TEST_F(ObjectProperties, SourceAndDestinationCanRefuseToConnectOrDisconnect)
{
    Recorder* src = MakeRecorder("src");
    Recorder* dst = MakeRecorder("dst");
    // Each row connects the objects, or disconnects them if they are connected. An object refuses the
    // notification `refused`, which has an effect only for requests. `done` is true if the connection
    // changes.
    const struct {
        const char* refused;
        bool done;
        Texts log;
    } cases[] = {
        {"src: request to connect, Src", false, {"src: request to connect, Src"}},
        {"dst: request to connect, Src",
         false,
         {"src: request to connect, Src", "dst: request to connect, Src"}},
        // Too late to refuse.
        {"src: before connect, Src",
         true,
         {"src: request to connect, Src", "dst: request to connect, Src", "src: before connect, Src",
          "dst: before connect, Src", "src: after connect, Src", "dst: after connect, Src"}},
        {"src: request to disconnect, Src", false, {"src: request to disconnect, Src"}},
        {"dst: request to disconnect, Src",
         false,
         {"src: request to disconnect, Src", "dst: request to disconnect, Src"}},
    };
    for (const auto& c : cases) {
        Recorder::refused = c.refused;
        const bool connected = dst->IsConnectedSrcObject(src);
        EXPECT_EQ(connected ? dst->DisconnectSrcObject(src) : dst->ConnectSrcObject(src), c.done)
            << c.refused;
        EXPECT_EQ(TakeLog(), c.log);
        EXPECT_EQ(dst->IsConnectedSrcObject(src), connected != c.done) << c.refused;
    }
}

TEST_F(ObjectProperties, DisconnectAllDstObjectContinuesAfterRefusal)
{
    Recorder* src = MakeRecorder("src");
    for (const char* name : {"dst1", "dst2", "dst3"}) src->ConnectDstObject(MakeRecorder(name));
    TakeLog();
    Recorder::refused = "dst2: request to disconnect, Dst";
    EXPECT_FALSE(src->DisconnectAllDstObject());
    // The last destination is disconnected first. The other notifications follow only if both objects accept
    // the request.
    EXPECT_EQ(TakeLog(), (Texts{"src: request to disconnect, Dst", "dst3: request to disconnect, Dst",
                                "src: before disconnect, Dst", "dst3: before disconnect, Dst",
                                "src: after disconnect, Dst", "dst3: after disconnect, Dst",
                                "src: request to disconnect, Dst", "dst2: request to disconnect, Dst",
                                "src: request to disconnect, Dst", "dst1: request to disconnect, Dst",
                                "src: before disconnect, Dst", "dst1: before disconnect, Dst",
                                "src: after disconnect, Dst", "dst1: after disconnect, Dst"}));
    EXPECT_EQ(src->GetDstObjectCount(), 1);
    EXPECT_STREQ(src->GetDstObject()->GetName(), "dst2");
}

TEST_F(ObjectProperties, DisconnectAllRemovesOnlyConnectionsOfSelectedType)
{
    KZemObject* dst = Make("KZemNode");
    KZemObject* src = Make("KZemNode");
    const auto ofType = [](kZemConnectionType type) {
        KZemQuery* query = KZemQueryConnectionType::Create(type);
        KZemCriteria criteria(query);
        query->Unref();
        return criteria;
    };
    // Two connections of different types lead from `src` to `dst`. Remove the first, either through `src` or
    // through `dst`.
    for (const bool fromSrc : {true, false}) {
        dst->ConnectSrcObject(src, eZemConnectionFirst1);
        dst->ConnectSrcObject(src, eZemConnectionFirst2);
        EXPECT_TRUE(fromSrc ? src->DisconnectAllDstObject(ofType(eZemConnectionFirst1))
                            : dst->DisconnectAllSrcObject(ofType(eZemConnectionFirst1)));
        EXPECT_EQ(dst->GetSrcObjectCount(ofType(eZemConnectionFirst1)), 0);
        EXPECT_EQ(dst->GetSrcObjectCount(ofType(eZemConnectionFirst2)), 1);
        dst->DisconnectAllSrcObject();
    }
}

TEST_F(ObjectProperties, FindSrcObjectSearchesByNameFromStartIndex)
{
    KZemObject* dst = Make("KZemNode");
    dst->SetName("target");
    std::vector<KZemObject*> sources;
    for (const char* name : {"a", "b", "a"}) {
        sources.push_back(Make("KZemNode"));
        sources.back()->SetName(name);
        dst->ConnectSrcObject(sources.back());
    }
    const KZemProperty root = dst->GetRootProperty();
    const kZemClassId classId = dst->GetClassId();
    // The sources are called "a", "b" and "a". The last argument is the index at which the search starts.
    EXPECT_EQ(root.FindSrcObject("a"), sources[0]);
    EXPECT_EQ(root.FindSrcObject("a", 1), sources[2]);
    EXPECT_EQ(root.FindSrcObject(classId, "b"), sources[1]);
    EXPECT_EQ(root.FindSrcObject("b", 2), nullptr);
    EXPECT_EQ(sources[1]->GetRootProperty().FindDstObject("target"), dst);
    EXPECT_EQ(sources[1]->GetRootProperty().FindDstObject(classId, "a"), nullptr);
}

TEST_F(ObjectProperties, OwnerIsNotifiedOfEveryGetAndSetAndCanRefuse)
{
    Recorder* owner = MakeRecorder("a");
    KZemTypedProperty<double> number = KZemProperty::Create(owner, "n", DTDouble);
    EXPECT_EQ(TakeLog(), Texts{"added n"});
    EXPECT_TRUE(number.Set(2));
    EXPECT_EQ(number.Get(), 2);
    EXPECT_EQ(TakeLog(), (Texts{"a: before Set of n", "a: after Set of n", "a: before Get of n"}));
    // A blob can't be converted to a number. So setting the value fails, but the object is notified of the
    // attempt.
    const zemBlob blob;
    EXPECT_FALSE(number.KZemProperty::Set(&blob, eZemBlob));
    EXPECT_EQ(TakeLog(), (Texts{"a: before Set of n", "a: after Set of n"}));

    // The object refuses first to set the value, and then to read it.
    Recorder::refused = "a: before Set of n";
    EXPECT_FALSE(number.Set(3));
    EXPECT_EQ(TakeLog(), Texts{"a: before Set of n"});
    EXPECT_EQ(number.Get(), 2);
    Recorder::refused = "a: before Get of n";
    double value = 7;
    EXPECT_FALSE(number.KZemProperty::Get(&value, eZemDouble));
    EXPECT_EQ(value, 7);
    TakeLog();

    number.Destroy();
    EXPECT_EQ(TakeLog(), Texts{"removed n"});
}

TEST_F(ObjectProperties, CopyValueAndCompareValueNotifyBothOwners)
{
    KZemTypedProperty<double> from = KZemProperty::Create(MakeRecorder("a"), "n", DTDouble);
    KZemTypedProperty<double> to = KZemProperty::Create(MakeRecorder("b"), "n", DTDouble);
    from.Set(2);
    TakeLog();
    EXPECT_TRUE(to.CopyValue(from));
    EXPECT_EQ(TakeLog(), (Texts{"a: before Get of n", "b: before Set of n", "b: after Set of n"}));
    EXPECT_TRUE(to.CompareValue(from));
    // The order in which the values are read doesn't matter.
    EXPECT_THAT(TakeLog(), testing::UnorderedElementsAre("a: before Get of n", "b: before Get of n"));

    Recorder::refused = "b: before Set of n";
    from.Set(3);
    EXPECT_FALSE(to.CopyValue(from));
    EXPECT_EQ(to.Get(), 2);
    // If the source refuses to be read, its value counts as 0.
    Recorder::refused = "a: before Get of n";
    EXPECT_FALSE(to.CompareValue(from));
    EXPECT_TRUE(to.CopyValue(from));
    EXPECT_EQ(to.Get(), 0);
}

TEST_F(ObjectProperties, DestroyingRootPropertyDestroysOnlyItsChildren)
{
    // The root property represents the object itself, so it still exists afterwards.
    Recorder* owner = MakeRecorder("a");
    KZemProperty::Create(owner, "n", DTDouble);
    TakeLog();
    KZemProperty root = owner->GetRootProperty();
    root.DestroyRecursively();
    EXPECT_EQ(TakeLog(), Texts{"removed n"});
    EXPECT_FALSE(owner->GetFirstProperty().IsValid());
    EXPECT_TRUE(KZemProperty::Create(owner, "n", DTDouble).IsValid());
}

TEST_F(ObjectProperties, SourcesAreCountedFoundAndDisconnectedByClass)
{
    KZemObject* owner = Make("KZemNode");
    for (const char* className : {"KZemNodeAttribute", "KZemCamera", "KZemMesh", "KZemNode", "KZemMesh"}) {
        owner->ConnectSrcObject(Make(className, className));
    }
    // A property can be a source too, but doesn't count as an object.
    owner->ConnectSrcProperty(KZemProperty::Create(Make("KZemMesh"), "n", DTDouble));

    // Returns criteria that select objects of exactly this class.
    const auto isA = [&](const char* className) {
        KZemQuery* query = KZemQueryIsA::Create(manager->FindClass(className));
        KZemCriteria criteria(query);
        query->Unref();
        return criteria;
    };
    const struct {
        const char* className;
        int derived;  // Number of sources of this class and of derived classes.
        int exact;    // Number of sources of exactly this class.
    } cases[] = {{"KZemObject", 5, 0},        {"KZemTakeNodeContainer", 5, 0},
                 {"KZemNodeAttribute", 4, 1}, {"KZemGeometry", 2, 0},
                 {"KZemMesh", 2, 2},          {"KZemLight", 0, 0}};
    for (const auto& c : cases) {
        EXPECT_EQ(owner->GetSrcObjectCount(manager->FindClass(c.className)), c.derived) << c.className;
        EXPECT_EQ(owner->GetSrcObjectCount(isA(c.className)), c.exact) << c.className;
    }
    EXPECT_EQ(owner->GetSrcObjectCount(), 5);
    EXPECT_EQ(owner->GetSrcPropertyCount(), 1);
    EXPECT_EQ(owner->GetSrcObjectCount(manager->FindClass("KZemGeometry"), isA("KZemCamera")), 0);

    // The meshes are sources 2 and 4. `KZemGeometry` is a base class of `KZemMesh`.
    const kZemClassId geometry = manager->FindClass("KZemGeometry");
    EXPECT_EQ(owner->GetSrcObject(geometry, 1), owner->GetSrcObject(4));
    EXPECT_EQ(owner->GetSrcObject(geometry, 2), nullptr);
    EXPECT_EQ(owner->FindSrcObject("KZemMesh", 3), owner->GetSrcObject(4));
    EXPECT_EQ(owner->FindSrcObject(geometry, "KZemCamera"), nullptr);
    EXPECT_TRUE(owner->DisconnectAllSrcObject(geometry));
    EXPECT_EQ(owner->GetSrcObjectCount(), 3);
}

TEST_F(ObjectProperties, NewRuntimeClassOfSourceIsIgnoredUntilClearConnectCache)
{
    // If there are many sources, the results of queries are cached.
    KZemObject* owner = Make("KZemNode");
    const kZemClassId geometry = manager->FindClass("KZemGeometry");
    for (int i = 0; i < 20; ++i) KZemObject::Create(owner, "");
    EXPECT_EQ(owner->GetSrcObjectCount(geometry), 0);
    owner->GetSrcObject(0)->SetRuntimeClassId(manager->FindClass("KZemMesh"));
    EXPECT_EQ(owner->GetSrcObjectCount(geometry), 0);
    owner->GetRootProperty().ClearConnectCache();
    EXPECT_EQ(owner->GetSrcObjectCount(geometry), 1);
}

TEST_F(ObjectProperties, CachedSourcesByClassAreUpdatedWhenConnectionsChange)
{
    Node* owner = Node::Create(manager, "owner");
    const kZemClassId mesh = manager->FindClass("KZemMesh");
    const kZemClassId light = manager->FindClass("KZemLight");
    const auto add = [&](const kZemClassId& classId) {
        KZemObject* object = KZemObject::Create(owner, "");
        object->SetRuntimeClassId(classId);
        return object;
    };
    // Lights and meshes alternate in the list of sources.
    std::vector<KZemObject*> objects;
    for (int i = 0; i < 40; ++i) objects.push_back(add(i % 2 ? mesh : light));
    for (KZemObject* object : objects) owner->DisconnectSrcObject(object);
    for (KZemObject* object : objects) owner->ConnectSrcObject(object);
    // Alternate between the classes, so that each query needs another list than the previous query.
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(owner->GetSrcObject(light, i), objects[2 * i]);
        ASSERT_EQ(owner->GetSrcObject(mesh, i), objects[2 * i + 1]);
    }
    // Destroy the first light, and move the second mesh to the end.
    objects[0]->Destroy();
    owner->DisconnectSrcObject(objects[3]);
    owner->ConnectSrcObject(objects[3]);
    EXPECT_EQ(owner->GetSrcObject(light, 0), objects[2]);
    EXPECT_EQ(owner->GetSrcObject(mesh, 1), objects[5]);
    EXPECT_EQ(owner->GetSrcObject(mesh, 19), objects[3]);
    EXPECT_EQ(owner->GetSrcObjectCount(light), 19);
    EXPECT_EQ(objects[5]->GetDstObject(KZemObject::ClassId, 0), owner);
}

using ClonedProperties = ObjectFixture;

TEST_F(ClonedProperties, HasDefaultValueAlsoChecksOriginals)
{
    // `second` is a clone of `clone`, which is a clone of `original`. A reference clone reads its value from
    // its original until it gets a value of its own.
    Node* original = Node::Create(manager, "original");
    auto* clone = static_cast<Node*>(original->Clone(nullptr, KZemObject::eReferenceClone));
    auto* second = static_cast<Node*>(clone->Clone(nullptr, KZemObject::eReferenceClone));
    // Returns for each of the three nodes whether it has the default value, 1.5.
    const auto haveDefaults = [&] {
        std::vector<bool> results;
        for (Node* node : {original, clone, second})
            results.push_back(KZemProperty::HasDefaultValue(node->mNumber));
        return results;
    };
    EXPECT_THAT(haveDefaults(), testing::ElementsAre(true, true, true));
    clone->SetNumber(2);
    EXPECT_THAT(haveDefaults(), testing::ElementsAre(true, false, false));
    original->SetNumber(3);
    EXPECT_THAT(haveDefaults(), testing::ElementsAre(false, false, false));
    // Now `clone` inherits the value 3 of `original` again.
    clone->mNumber.SetValueInheritType(eInheritTypeInherit);
    EXPECT_EQ(second->GetNumber(), 3);
    EXPECT_THAT(haveDefaults(), testing::ElementsAre(false, false, false));
    original->SetNumber(1.5);
    EXPECT_THAT(haveDefaults(), testing::ElementsAre(true, true, true));
}

TEST_F(ClonedProperties, FindOrCreateKeepsExistingValueUnlessForced)
{
    using Number = KZemTypedProperty<double>;
    Node* node = Node::Create(manager, "node");
    Number number;
    const auto findOrCreate = [&](double value, bool force) {
        Number::FindOrCreate(number, node, "n", &value, force, ZemPropertyFlags::eFlagAnimatable);
        return number.Get();
    };
    // The first call creates the property, and the others find it.
    EXPECT_EQ(findOrCreate(2, false), 2);
    EXPECT_TRUE(number.GetFlag(ZemPropertyFlags::eFlagAnimatable));
    EXPECT_EQ(number.GetPropertyDataType(), DTDouble);
    EXPECT_EQ(findOrCreate(3, false), 2);
    EXPECT_EQ(findOrCreate(3, true), 3);
}

TEST_F(ClonedProperties, AreDestroyedWithPropertyOfOriginalOrClass)
{
    Node* original = Node::Create(manager, "original");
    auto* clone = static_cast<Node*>(original->Clone(nullptr, KZemObject::eReferenceClone));
    auto* second = static_cast<Node*>(clone->Clone(nullptr, KZemObject::eReferenceClone));
    const auto getNames = [](KZemObject* object) {
        std::string names;
        for (KZemProperty p = object->GetFirstProperty(); p.IsValid(); p = object->GetNextProperty(p))
            names += std::string(p.GetName().Buffer()) + " ";
        return names;
    };
    const std::string before = getNames(original);
    const double value = 5;
    // Add a property to the original, and then to the defaults of the class. Both clones inherit it.
    for (const KZemProperty& owner : {original->GetRootProperty(), original->GetClassRootProperty()}) {
        KZemProperty added = KZemProperty::Create(owner, "added", DTDouble);
        for (Node* node : {clone, second}) {
            KZemProperty inherited = node->FindProperty("added");
            EXPECT_TRUE(inherited.Set(&value, eZemDouble));
            inherited.ModifyFlag(ZemPropertyFlags::eFlagUserDefined, true);
            node->mNumber.ConnectSrcProperty(inherited);
        }
        // This destroys only the value that `clone` has stored. `second` still inherits the property.
        clone->FindProperty("added").Destroy();
        EXPECT_EQ(getNames(second), before + "added ");
        added.Destroy();
        for (Node* node : {original, clone, second}) {
            EXPECT_EQ(getNames(node), before);
            EXPECT_EQ(node->mNumber.GetSrcPropertyCount(), 0);
        }
    }

    // The children of the property are destroyed too, even if a clone has added them.
    KZemProperty box = KZemProperty::Create(original, "box", DTCompound);
    KZemProperty::Create(box, "size", DTDouble);
    KZemProperty::Create(clone->FindProperty("box"), "own", DTDouble);
    box.DestroyRecursively();
    for (Node* node : {original, clone, second}) EXPECT_EQ(getNames(node), before);
}
