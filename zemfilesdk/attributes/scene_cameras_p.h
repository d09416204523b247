#pragma once

#include <string>
#include <unordered_map>
#include <vector>

namespace zemsdk_vq_infra {

class KZemNode;
class KZemScene;

/// Lists the nodes of a scene that have a camera. Use the same list for all camera switchers of the scene,
/// since creating it visits every node.
struct KZemSceneCameras {
    explicit KZemSceneCameras(KZemScene& scene);

    /// Returns the number of a node with a camera, starting from 1 in the order of the scene's tree. Returns
    /// 0 for all other nodes.
    int GetNumber(const KZemNode* node) const;

    using KByName = std::unordered_map<std::string, std::vector<KZemNode*>>;

    std::vector<KZemNode*> mNodes;
    std::unordered_map<const KZemNode*, int> mNumbers;
    /// The nodes by the name of their camera. Many cameras have no name: these are listed under the name of
    /// their node.
    KByName mByCameraName;
    KByName mByNodeName;
};

}  // namespace zemsdk_vq_infra
