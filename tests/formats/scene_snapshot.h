#pragma once

#include <map>
#include <string>
#include <vector>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// What one sees of a scene, whatever its format calls it. Neither names nor the order of anything shows.
struct SceneSnapshot {
    /// How the formats see a scene.
    enum class Pose {
        /// Deformed, in the default take.
        eStill,
        /// In the current take at three times, as it was modelled.
        eMoving,
        /// The same, with its shapes and skins.
        eDeforming,
    };
    /// What it is, and its numbers.
    using Entry = std::pair<std::string, std::vector<double>>;

    /// Pictures show by the content of their files. `start` is the first of the three times.
    SceneSnapshot(KZemScene& scene, Pose pose, KTime start = KTime(0));

    /// "corners", "faces" by where they look, "normals", "UVs", "colours" of what has no picture, and
    /// "pictures", each with its places; "skins", "shapes", "cameras", "lenses", "lights" and "suns".
    std::map<std::string, std::vector<Entry>> mParts;
};

/// A line for each entry that the other snapshot doesn't have, to about five digits.
std::string FindDifferences(const SceneSnapshot& snapshot, const SceneSnapshot& other,
                            const std::string& part);

}  // namespace zemsdk_vq_infra
