// Benchmarks of connections, properties, objects, and the nodes of large scenes.

#include <algorithm>
#include <numeric>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "benchmarks/cases.h"
#include "benchmarks/scenes.h"
#include "zemfilesdk/attributes/camera.h"
#include "zemfilesdk/attributes/character.h"
#include "zemfilesdk/attributes/null.h"
#include "zemfilesdk/core/object_metadata.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/scene_renamer.h"
#include "zemfilesdk/io/user_notification.h"
#include "zemfilesdk/property/connection_point.h"
#include "zemfilesdk/property/property_handle.h"
#include "zemfilesdk/property/string_symbol.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_finder_duplicate_name.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/root_node_utility.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

using namespace zemsdk_vq_infra;

namespace {

// Connections and properties.

enum EOrder { eFrontFirst, eBackFirst, eRandom };

class EverythingFilter : public KZemConnectionPointFilter {
    bool IsValid(KZemConnectionPoint*) const override { return true; }
};

/// Disconnects all sources of a connection point, in the given order. This also happens when a scene is
/// destroyed, because the objects in the scene are connected to it as sources.
KCase Disconnecting(const char* name, EOrder order, int connectionsEach = 1)
{
    return Growth(name, 100'000, [=](int count) -> KWork {
        std::vector<int> indexes(count);
        std::iota(indexes.begin(), indexes.end(), 0);
        if (order == eBackFirst) std::reverse(indexes.begin(), indexes.end());
        if (order == eRandom) std::shuffle(indexes.begin(), indexes.end(), std::mt19937(1));
        auto* target = new KZemConnectionPoint;
        target->GetSrcCount(new EverythingFilter);
        auto* sources = new KZemConnectionPoint[count];
        for (int round = 0; round < connectionsEach; ++round)
            for (int i = 0; i < count; ++i) target->ConnectSrc(&sources[i]);
        return [=] {
            for (int round = 0; round < connectionsEach; ++round)
                for (const int index : indexes) target->DisconnectSrc(&sources[index]);
        };
    });
}

/// Creates property pages that inherit 60 properties from the same class, and have 5 more properties of their
/// own.
std::vector<KZemPropertyHandle> MakePropertyPages(int count)
{
    KZemStringSymbol::AllocateGlobalStringSymbolMap();
    const KZemPropertyHandle type = KZemPropertyHandle::Create("Number", eZemDouble);
    KZemPropertyHandle shared = KZemPropertyHandle::Create("Class", eZemNone);
    for (int i = 0; i < 60; ++i) shared.Add(("Class " + std::to_string(i)).c_str(), type);
    std::vector<KZemPropertyHandle> objects;
    for (int i = 0; i < count; ++i) {
        objects.push_back(KZemPropertyHandle::Create(shared));
        for (int j = 0; j < 5; ++j) objects.back().Add(("User " + std::to_string(j)).c_str(), type);
    }
    return objects;
}

KWork WalkProperties(int count)
{
    return [objects = MakePropertyPages(count)] {
        int steps = 0;
        for (const KZemPropertyHandle& object : objects) {
            for (auto p = object.GetFirstDescendent(); p.Valid(); p = object.GetNextDescendent(p)) ++steps;
            for (auto p = object.GetChild(); p.Valid(); p = p.GetSibling()) steps += p.GetChild().Valid();
        }
        Use(steps);
    };
}

constexpr int kReads = 10'000;

KWork ReadDoubles(const char* name)
{
    std::vector<KZemPropertyHandle> properties;
    for (const KZemPropertyHandle& object : MakePropertyPages(1000))
        properties.push_back(object.Find(name, true));
    return Repeat(kReads, [properties] {
        double sum = 0;
        for (const KZemPropertyHandle& property : properties) {
            double value = 0;
            property.Get(&value, eZemDouble);
            sum += value;
        }
        Use(sum);
    });
}

KWork ReadFromMap()
{
    std::unordered_map<int, double> map;
    for (int i = 0; i < 1000; ++i) map[i] = i;
    return Repeat(kReads, [map] {
        double sum = 0;
        for (int i = 0; i < 1000; ++i) sum += map.find(i)->second;
        Use(sum);
    });
}

// Objects.

/// Creates many objects of a class. The first object is created before the measurement, because it also
/// creates the default properties that all objects of the class share.
///
/// Thanks to these shared properties, creating a camera with its 94 properties shouldn't take much longer
/// than creating a null, which has 3. So one of the cases compares these two classes.
template <typename Class>
KWork CreateMany()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    Class::Create(manager, "first");
    return [manager] {
        for (int i = 0; i < 20'000; ++i) Class::Create(manager, "object");
    };
}

void MakeObjects(KZemObject* document, int count)
{
    KZemSdkManager* manager = document->GetZemSdkManager();
    const kZemClassId nodeClass = manager->FindClass("KZemNode");
    for (int i = 0; i < count; ++i)
        manager->CreateClass(document, nodeClass, ("node " + std::to_string(i)).c_str());
}

KZemObject* MakeDocument()
{
    KZemSdkManager* manager = KZemSdkManager::Create();
    return KZemCheckedCast<KZemObject>(manager->CreateClass(manager->FindClass("KZemDocument"), "document"));
}

KWork Make(int count)
{
    return [=, document = MakeDocument()] { MakeObjects(document, count); };
}

KWork DestroyDocument(int count)
{
    KZemObject* document = MakeDocument();
    MakeObjects(document, count);
    return [document] { document->Destroy(); };
}

KWork CloneProperties(int count)
{
    KZemObject* original = KZemObjectMetaData::Create(KZemSdkManager::Create(), "original");
    for (int i = 0; i < count; ++i)
        KZemProperty::Create(original, ("property " + std::to_string(i)).c_str(), DTDouble);
    return [original] { original->Clone(nullptr, KZemObject::eDeepClone); };
}

KWork AddDetails(int count)
{
    KZemUserNotification* notification = KZemUserNotification::Create(KZemSdkManager::Create(), "", "");
    std::vector<KString> details;
    for (int i = 0; i < count; ++i) details.push_back(KString("Skeleton:joint") + i);
    return [=] {
        for (const KString& detail : details)
            notification->AddDetail(KZemUserNotification::eReadingOrWritingFile, detail);
    };
}

// Nodes.

constexpr int kChain = 1;
constexpr int kTree = 4;
constexpr int kFlat = 1'000'000;

/// Creates a tree of `count` nodes, in which each parent has `children` children. Returns the root node and
/// all others, parents before their children.
std::vector<KZemNode*> MakeNodes(int count, int children)
{
    KZemScene* scene = NewScene();
    std::vector<KZemNode*> nodes = {scene->GetRootNode()};
    for (int i = 0; i < count; ++i) {
        nodes.push_back(KZemNode::Create(nodes[size_t(i / children)], ("node" + std::to_string(i)).c_str()));
        nodes.back()->SetDefaultT({1, 2, 3});
        nodes.back()->SetDefaultR({1, 2, 3});
    }
    return nodes;
}

void Pose(const std::vector<KZemNode*>& nodes)
{
    KZemPose* pose = KZemPose::Create(nodes[0]->GetZemSdkManager(), "pose");
    nodes[0]->GetScene()->AddPose(pose);
    for (size_t i = 1; i < nodes.size(); ++i) pose->Add(nodes[i], KZemMatrix());
}

KWork Evaluate(int count, int children, bool childrenFirst, bool again = false)
{
    std::vector<KZemNode*> nodes = MakeNodes(count, children);
    if (childrenFirst) std::reverse(nodes.begin(), nodes.end());
    const KWork evaluate = [nodes] {
        for (KZemNode* node : nodes) Use(node->GetGlobalFromCurrentTake(KTime(1)));
    };
    if (again) evaluate();
    return evaluate;
}

KCase Evaluation(const char* name, int children, bool childrenFirst)
{
    return Growth(name, 100'000, [=](int count) { return Evaluate(count, children, childrenFirst); });
}

KWork DestroyPosed(int count)
{
    const std::vector<KZemNode*> nodes = MakeNodes(count, kTree);
    Pose(nodes);
    return [nodes] {
        for (size_t i = 1; i < nodes.size(); ++i) nodes[i]->Destroy();
    };
}

/// Converts a scene to other axes and another unit. The scene has a pose of all its nodes, which is converted
/// too.
KCase Conversion(const char* name, int children)
{
    return Growth(name, 50'000, [=](int count) -> KWork {
        const std::vector<KZemNode*> nodes = MakeNodes(count, children);
        Pose(nodes);
        return [scene = nodes[0]->GetScene()] {
            KZemAxisSystem::ToviZUp.ConvertScene(scene);
            KZemSystemUnit::m.ConvertScene(scene);
        };
    });
}

/// Converts a scene by inserting a node between the root node and its children, and then removes this node.
/// So each of the children gets a new parent twice.
KWork ConvertByInsertingNode(int count)
{
    const std::vector<KZemNode*> nodes = MakeNodes(count, kFlat);
    Pose(nodes);
    return [scene = nodes[0]->GetScene()] {
        KZemRootNodeUtility::InsertZemRoot(scene, KZemAxisSystem::ToviZUp, KZemSystemUnit::m);
        KZemRootNodeUtility::RemoveAllZemRoots(scene);
    };
}

KCase Duplicates(const char* name, int children, bool againstScene = false)
{
    const auto prepare = [=](int count) -> KWork {
        return [=, root = MakeNodes(count, children)[0]] {
            KZemNodeFinderDuplicateName finder(againstScene ? root->GetScene() : nullptr);
            Use(finder.Apply(*root).GetCount());
        };
    };
    // Allow more than twice the time, because the names of twice as many nodes no longer fit into the
    // processor's cache.
    return Growth(name, 50'000, prepare, 2.7);
}

/// Renames chains of 100 joints for a file format that restricts names. Each namespace contains two joints
/// called "joint 0", two called "Joint 0", and so on.
KWork Rename(int count)
{
    KZemScene* scene = NewScene();
    KZemNode* parent = nullptr;
    for (int i = 0; i < count; ++i) {
        if (i % 100 == 0) parent = scene->GetRootNode();
        const KString name = KString("rig") + i / 200 + (i % 2 ? ":Joint " : ":joint ") + i % 200 / 4;
        KZemNode* node = KZemNode::Create(scene, name);
        parent->AddChild(node);
        parent = node;
    }
    return [scene] { KZemSceneRenamer(scene).RenameFor(KZemSceneRenamer::eEncodeForExchange); };
}

/// Moves nodes to another scene, alternating between the start and the end of the list. All their materials
/// use the same texture, and so do many materials that aren't assigned to any node.
KWork MoveWithPicture(int count)
{
    KZemScene *from = NewScene(), *to = KZemScene::Create(from->GetZemSdkManager(), "to");
    auto* picture = KZemTexture::Create(from, "picture");
    std::vector<KZemNode*> nodes;
    for (int i = 0; i < 3 * count; ++i) {
        auto* material = KZemSurfaceMaterial::Create(from, "material");
        material->ConnectSrcObject(picture);
        if (i / count != 1) continue;
        nodes.push_back(KZemNode::Create(from->GetRootNode(), "node"));
        nodes.back()->AddMaterial(material);
    }
    return [=] {
        for (int i = 0; i < count; ++i)
            to->GetRootNode()->AddChild(nodes[size_t(i % 2 ? count - 1 - i / 2 : i / 2)]);
    };
}

/// Creates characters and assigns nodes to their slots. Then destroys half of the characters one by one, and
/// the others together with the scene.
KWork BindCharacters(int count)
{
    return [=, manager = KZemSdkManager::Create()] {
        KZemScene* scene = KZemScene::Create(manager, "crowd");
        KZemCharacterLink link;
        for (int i = 0; i < count; ++i) {
            KZemCharacter* character = scene->GetCharacter(scene->CreateCharacter("extra"));
            link.LinkNode = scene->GetRootNode();
            for (int id = 0; id < 60; ++id) {
                link.LinkNode = KZemNode::Create(link.LinkNode, "joint");
                character->SetCharacterLink(ECharacterNodeId(id), link, true);
            }
        }
        for (int i = 0; i < count / 2; ++i) scene->DestroyCharacter(i);
        scene->Destroy(true);
    };
}

const KCases kCases({
    Disconnecting("connection/disconnect from the front", eFrontFirst),
    Disconnecting("connection/disconnect from the back", eBackFirst),
    Disconnecting("connection/disconnect in any order", eRandom),
    Disconnecting("connection/disconnect what is connected twice", eBackFirst, 2),
    Growth("property/walk", 20'000, WalkProperties),
    {"property/read an inherited one, to a hash map", 20, [] { return ReadDoubles("Class 30"); },
     ReadFromMap},
    {"property/read its own, to a hash map", 20, [] { return ReadDoubles("User 2"); }, ReadFromMap},
    Growth("object/make", 100'000, Make),
    Growth("object/destroy", 100'000, DestroyDocument),
    Growth("object/clone properties", 20'000, CloneProperties),
    {"object/create cameras, to nulls", 3, CreateMany<KZemCamera>, CreateMany<KZemNull>},
    Growth("notification/add details", 50'000, AddDetails),
    Evaluation("node/evaluate a tree, parents first", kTree, false),
    Evaluation("node/evaluate a tree, children first", kTree, true),
    Evaluation("node/evaluate a chain, parents first", kChain, false),
    Evaluation("node/evaluate a chain, children first", kChain, true),
    {"node/evaluate again, to the first time", 0.25, [] { return Evaluate(200'000, kTree, false, true); },
     [] { return Evaluate(200'000, kTree, false); }},
    Growth("node/destroy what a pose holds", 100'000, DestroyPosed),
    Growth("node/move with a picture that many share", 5'000, MoveWithPicture, 2.7),
    Conversion("conversion/a tree", kTree),
    Conversion("conversion/side by side", kFlat),
    Growth("conversion/with a carrier", 50'000, ConvertByInsertingNode, 3),
    Duplicates("duplicate names/in a chain", kChain),
    Duplicates("duplicate names/in a tree", kTree),
    Duplicates("duplicate names/side by side", kFlat),
    Duplicates("duplicate names/against the scene", kTree, true),
    Growth("renamer/joints of many rigs", 50'000, Rename),
    Growth("character/bind and destroy", 200, BindCharacters),
});

}  // namespace
