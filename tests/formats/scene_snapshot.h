#pragma once

#include <map>
#include <string>
#include <vector>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// The visible content of a scene, for comparing scenes from different formats. It doesn't depend on the
/// names and the order of objects.
struct SceneSnapshot {
    /// The animation and deformations to include, since the formats support different ones.
    enum class Pose {
        /// Positions in the default take, deformed by skins and shapes.
        eDefaultTake,
        /// Positions at three times of the current take, without deformations.
        eAnimated,
        /// Positions at three times of the current take, deformed by skins and shapes.
        eAnimatedAndDeformed,
    };
    /// The content of an image file, or an empty string, and numbers such as positions.
    using Entry = std::pair<std::string, std::vector<double>>;

    /// `start` is the first of the three times.
    SceneSnapshot(KZemScene& scene, Pose pose, KTime start = KTime(0));

    /// The entries, by the name of their part:
    ///
    /// - "corners", "normals", "UVs": the corners of polygons, with their positions.
    /// - "colors", "textures": the diffuse colors or textures of corners, with their positions.
    /// - "faces": the corners of flat polygons, with the normal of the polygon.
    /// - "skins", "shapes", "cameras", "infinite lights", and "lights" for all other lights.
    /// - "lenses": the fields of view and clipping planes of cameras.
    std::map<std::string, std::vector<Entry>> mParts;
};

/// Returns a line for each entry of `part` that is missing in `other`. Ignores small differences of numbers.
std::string FindDifferences(const SceneSnapshot& snapshot, const SceneSnapshot& other,
                            const std::string& part);

}  // namespace zemsdk_vq_infra
