#pragma once

#include <string_view>
#include <unordered_map>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemDocument;
class KZemNode;

namespace native {

/// Nodes by the names that they have when it is made; it serves until one of them is renamed or goes. Of
/// namesakes it finds the first.
class ZEMSDK_API KNodesByName {
public:
    /// All nodes below this one, as `KZemNode::FindChild` goes through them.
    explicit KNodesByName(const KZemNode* root);
    /// The tree of a scene, or the nodes of any other document.
    explicit KNodesByName(const KZemDocument& document);

    /// Null for an unknown name.
    KZemNode* Find(const char* name) const;

private:
    void AddTree(const KZemNode* root);

    std::unordered_map<std::string_view, KZemNode*> mNodes;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
