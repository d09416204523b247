#pragma once

#include <map>
#include <string>
#include <vector>

#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

/// What a host can find out about a scene, under keys such as "KZemNode hand property Lcl Scaling". Objects
/// go by class and name, so neither their order nor their addresses show.
using Facts = std::map<std::string, std::vector<std::string>>;

/// Walks and evaluates all of a scene, which may have come from any file.
Facts GatherFacts(KZemScene& scene);

/// A line for each expected fact that is missing or different. Numbers may differ by what a text file rounds.
std::string FindMissing(const Facts& expected, const Facts& found);

/// Where a node is at a time of a take.
struct ObjectPositions {
    const char* mTake;
    const char* mNode;
    int mSecond;
    double mPosition[3];
};
/// The scene's take is afterwards that which it was.
void ExpectNodesAt(KZemScene& scene, const std::vector<ObjectPositions>& places, double tolerance);

}  // namespace zemsdk_vq_infra
