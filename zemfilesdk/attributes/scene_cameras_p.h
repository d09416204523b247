#pragma once

#include <string>
#include <unordered_map>
#include <vector>

namespace zemsdk_vq_infra {

class KZemNode;
class KZemScene;

/// The camera nodes of a scene. Creating this list visits every node, so use one list for all camera
/// switchers of the scene.
struct KZemSceneCameras {
    explicit KZemSceneCameras(KZemScene& scene);

    /// Returns the number of a camera node, or 0 for any other node. The numbers start at 1 and follow the
    /// order of the scene's tree.
    int GetNumber(const KZemNode* node) const;

    using KByName = std::unordered_map<std::string, std::vector<KZemNode*>>;

    std::vector<KZemNode*> mNodes;
    std::unordered_map<const KZemNode*, int> mNumbers;
    /// The nodes by the name of their camera, or by their own name if the camera has none.
    KByName mByCameraName;
    KByName mByNodeName;
};

}  // namespace zemsdk_vq_infra
