#pragma once

#include <string>
#include <unordered_map>
#include <vector>

namespace zemsdk_vq_infra {

class KZemNode;
class KZemScene;

/// The nodes of a scene that have cameras, listed once for all its switchers.
struct KZemSceneCameras {
    explicit KZemSceneCameras(KZemScene& scene);

    /// From 1 on, in the order of the tree; 0 for any other node.
    int GetNumber(const KZemNode* node) const;

    using KByName = std::unordered_map<std::string, std::vector<KZemNode*>>;

    std::vector<KZemNode*> mNodes;
    std::unordered_map<const KZemNode*, int> mNumbers;
    /// By the names of the cameras themselves, or of their nodes for the many that have none.
    KByName mByCameraName;
    KByName mByNodeName;
};

}  // namespace zemsdk_vq_infra
