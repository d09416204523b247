#include "zemfilesdk/core/new_objects.h"

#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include "tests/core/stand_in.h"
#include "zemfilesdk/core/object_property_changed.h"

using namespace zemsdk_vq_infra;

namespace {

/// Creates three objects at each change of a node. An exception destroys the last of them.
class Host : public kzemevents::KZemListener {
public:
    explicit Host(Node& node) { BindHandler(node, &Host::OnChange); }

    void OnChange(const KZemObjectPropertyChanged& event)
    {
        KZemSdkManager* manager = event.mProperty.GetZemObject()->GetZemSdkManager();
        Node::Create(manager, "host's");
        std::thread([manager] { Node::Create(manager, "host's other thread's"); }).join();
        EXPECT_THROW(
            {
                const KZemNewObjects made(*manager);
                Node::Create(manager, "given up");
                throw std::runtime_error("");
            },
            std::runtime_error);
    }
};

}  // namespace

using NewObjects = ObjectFixture;

TEST_F(NewObjects, AreDestroyedByExceptionUnlessHostCreatedThem)
{
    Node* node = Node::Create(manager, "before");
    // At each change of `node`, the host creates the nodes "host's" and "host's other thread's".
    const Host host(*node);
    // Returns the names of all nodes except the first.
    const auto listNew = [&] {
        std::vector<std::string> names;
        for (int i = 1; const KZemNode* made = manager->GetSrcObject(static_cast<KZemNode*>(nullptr), i); ++i)
            names.push_back(made->GetName());
        return names;
    };
    const auto make = [&](bool fails) {
        // Destroys the new objects if an exception leaves this scope.
        const KZemNewObjects made(*manager);
        Node* whole = Node::Create(manager, "whole");
        node->SetNumber(2);  // Notifies the host, which creates its own objects.
        whole->ConnectSrcObject(Node::Create(manager, "part"));
        if (fails) throw std::runtime_error("");
    };
    // After the exception, only the nodes of the host are left.
    EXPECT_THROW(make(true), std::runtime_error);
    EXPECT_EQ(listNew(), std::vector<std::string>({"host's", "host's other thread's"}));
    // Without an exception, all new nodes are kept.
    EXPECT_NO_THROW(make(false));
    EXPECT_EQ(listNew(), std::vector<std::string>({"host's", "host's other thread's", "whole", "host's",
                                                   "host's other thread's", "part"}));
}
