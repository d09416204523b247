#pragma once

#include <string_view>
#include <unordered_map>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemNode;

namespace native {

/// Finds nodes by name. If several nodes have the same name, finds the first one. Becomes invalid when one of
/// the nodes is renamed or destroyed.
class ZEMSDK_API KNodesByName {
public:
    /// Contains all descendants of `root`, but not `root` itself. If several nodes have the same name, `Find`
    /// returns the same node as `KZemNode::FindChild`.
    explicit KNodesByName(const KZemNode* root);
    /// If the document is a scene, contains all descendants of its root node. Otherwise contains all nodes
    /// that are members of the document.
    explicit KNodesByName(const KZemDocument& document);

    /// Returns the node with this name, or null if there is none.
    KZemNode* Find(const char* name) const;

private:
    void AddTree(const KZemNode* root);

    std::unordered_map<std::string_view, KZemNode*> mNodes;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
