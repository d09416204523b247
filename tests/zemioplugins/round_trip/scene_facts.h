#pragma once

#include <map>
#include <string>
#include <vector>

#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// A description of a scene that can be compared with those of other scenes. Most keys contain the class and
/// the name of an object, such as "KZemNode hand property Lcl Scaling". So the facts don't depend on the
/// order of the members of the scene, or on their addresses.
using Facts = std::map<std::string, std::vector<std::string>>;

/// Returns the facts of a scene, and evaluates its animation. The scene can come from a damaged file.
Facts GatherFacts(KZemScene& scene);

/// Returns a line for each expected fact that is missing or different in `found`. Ignores additional facts in
/// `found`, and the rounding errors of numbers in text files.
std::string FindMissing(const Facts& expected, const Facts& found);

/// The expected global position of a node at a time of a take.
struct ObjectPositions {
    const char* mTake;
    const char* mNode;
    int mSecond;
    double mPosition[3];
};
/// Checks the positions of nodes, and then restores the current take of the scene.
void ExpectNodesAt(KZemScene& scene, const std::vector<ObjectPositions>& places, double tolerance);

}  // namespace zemsdk_vq_infra
