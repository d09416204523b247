#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/zemioplugins/native/nodes_by_name_p.h"

#include "zemfilesdk/scene/node_p.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra::native {

KNodesByName::KNodesByName(const KZemNode* root)
{
    AddTree(root);
}

KNodesByName::KNodesByName(const KZemDocument& document)
{
    if (const KZemScene* scene = KZemCheckedCast<KZemScene>(&document)) {
        AddTree(scene->GetRootNode());
        return;
    }
    for (KZemNode* node : KZemSources<KZemNode>(document)) mNodes.try_emplace(node->GetName(), node);
}

void KNodesByName::AddTree(const KZemNode* root)
{
    KZemNodeWalk walk(root);
    walk.Next();
    while (KZemNode* node = walk.Next()) mNodes.try_emplace(node->GetName(), node);
}

KZemNode* KNodesByName::Find(const char* name) const
{
    const auto found = mNodes.find(name);
    return found != mNodes.end() ? found->second : nullptr;
}

}  // namespace zemsdk_vq_infra::native
