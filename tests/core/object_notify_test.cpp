#include <stdexcept>

#include "tests/core/registered_object.h"
#include "tests/core/stand_in.h"
#include "zemfilesdk/core/notification_batch_p.h"
#include "zemfilesdk/core/object_property_changed.h"
#include "zemfilesdk/shading/binding/implementation.h"

using namespace zemsdk_vq_infra;

namespace {

class Log : public kzemevents::KZemListener {
public:
    explicit Log(kzemevents::KZemEmitter& emitter) { BindHandler(emitter, &Log::OnChange); }
    void OnChange(const KZemObjectPropertyChanged& event) { text += event.mProperty.GetName() + " "; }

    KString text;
};

class Failing : public kzemevents::KZemListener {
public:
    explicit Failing(kzemevents::KZemEmitter& emitter) { BindHandler(emitter, &Failing::OnChange); }
    void OnChange(const KZemObjectPropertyChanged&) { throw std::runtime_error(""); }
};

}  // namespace

using ObjectNotify = ObjectFixture;

TEST_F(ObjectNotify, SettingPropertyChangesUpdateIdAndNotifiesListeners)
{
    Node* node = Node::Create(manager, "node");
    const int before = node->GetUpdateId();
    node->SetNumber(2);
    // The log contains the name of the property for each notification.
    Log log(*node);
    // Listeners are notified even if the value stays the same.
    node->SetNumber(2);
    node->SetNumber(3);
    EXPECT_EQ(node->GetUpdateId(), before + 3);
    EXPECT_EQ(log.text, "Number Number ");
}

TEST_F(ObjectNotify, NotificationBatchSkipsDestroyedProperties)
{
    // Listeners are notified when the batch ends. The property "Url" has been destroyed by then.
    Node* node = Node::Create(manager, "node");
    Log log(*node);
    {
        const KZemNotificationBatch changes;
        KZemProperty passing = KZemProperty::Create(node, "Url", DTString);
        node->SetUrl("a.zem");
        passing.Destroy();
        node->SetNumber(2);
    }
    EXPECT_EQ(log.text, "Number ");
}

TEST_F(ObjectNotify, NotificationBatchNotifiesAllListenersDespiteException)
{
    Node* first = Node::Create(manager, "first");
    Node* second = Node::Create(manager, "second");
    // `failing` throws an exception when it is notified.
    Failing failing(*first);
    Log log(*second);
    const auto change = [&] {
        const KZemNotificationBatch changes;
        first->SetNumber(2);
        second->SetNumber(2);
    };
    EXPECT_THROW(change(), std::runtime_error);
    EXPECT_EQ(log.text, "Number ");
}

TEST_F(ObjectNotify, ConnectAndDisconnectChangeUpdateIdOfBothObjects)
{
    // The update id of an object starts at -1. The first object of a class is an exception, because it also
    // stores the defaults of the class. So create this object first.
    Attribute::Create(manager, "first");
    Attribute* a = Attribute::Create(manager, "a");
    Attribute* b = Attribute::Create(manager, "b");
    a->ConnectSrcObject(b);
    EXPECT_EQ(a->GetUpdateId(), 0);
    EXPECT_EQ(b->GetUpdateId(), 0);
    b->DisconnectDstObject(a);
    EXPECT_EQ(a->GetUpdateId(), 1);
    EXPECT_EQ(b->GetUpdateId(), 1);
    a->ConnectSrcObject(a);
    EXPECT_EQ(a->GetUpdateId(), 3);  // `a` is at both ends, so its id changes twice.
}

TEST_F(ObjectNotify, SetUrlFailsWithoutUrlProperty)
{
    Node* node = Node::Create(manager, "node");
    EXPECT_FALSE(node->SetUrl("a.zem"));
    EXPECT_EQ(node->GetUrl(), "");
    KZemProperty::Create(node, "Url", DTString);
    EXPECT_TRUE(node->SetUrl("a.zem"));
    EXPECT_EQ(node->GetUrl(), "a.zem");
}

TEST_F(ObjectNotify, SetDefaultImplementationFailsUntilImplementationIsAdded)
{
    Node* node = Node::Create(manager, "node");
    KZemImplementation* first = KZemImplementation::Create(manager, "");
    KZemImplementation* second = KZemImplementation::Create(manager, "");
    // Implementations are destinations of the node. `pretender` is ignored, because only its runtime class is
    // `KZemImplementation`, not its C++ class.
    KZemObject* pretender = KZemObject::Create(manager, "");
    pretender->SetRuntimeClassId(manager->FindClass("KZemImplementation"));
    node->ConnectDstObject(pretender);

    EXPECT_FALSE(node->SetDefaultImplementation(first));
    EXPECT_TRUE(node->AddImplementation(first));
    EXPECT_TRUE(node->AddImplementation(second));
    EXPECT_EQ(node->GetImplementationCount(), 2);
    EXPECT_EQ(node->GetImplementation(1), second);
    EXPECT_EQ(node->GetImplementation(2), nullptr);

    EXPECT_TRUE(node->SetDefaultImplementation(first));
    EXPECT_TRUE(node->RemoveImplementation(second));
    EXPECT_EQ(node->GetDefaultImplementation(), first);
    // An implementation can be destroyed without being removed first.
    first->Destroy();
    EXPECT_FALSE(node->HasDefaultImplementation());
}
