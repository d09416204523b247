#include "zemfilesdk/animation/filter_sets.h"

#include <gtest/gtest.h>

using namespace zemsdk_vq_infra;

namespace {

int Find(const char* name)
{
    return GetFilterSetInfo().ParamIndexByName(name);
}

}  // namespace

TEST(FilterSets, ParameterNamesAreCaseSensitiveAndUnique)
{
    // `Find` returns the index of the parameter with this name, or -1 if there is none.
    EXPECT_EQ(Find("SyncMode"), 176);
    for (const char* name : {"syncmode", "", static_cast<const char*>(nullptr)}) EXPECT_EQ(Find(name), -1);
    for (int i = 0; i < KFilterSetInfo::kParamCount; ++i) EXPECT_EQ(Find(GetFilterSetInfo()[i].mName), i);
}

TEST(FilterSets, GetParamFactReturnsPercentagesAsFactors)
{
    const KFilterSetBase set;
    const int roll = Find("LeftUpLegRoll");
    // The default is 60 percent, calculated from a `float`.
    EXPECT_EQ(set[roll].mValue, 60.000003814697266);
    EXPECT_EQ(GetFilterSetInfo()[roll].mMaximum, 100.0f);
    EXPECT_NEAR(set.GetParamFact(roll), 0.6, 1e-6);
    // -1 means that the parameter has no factor, or doesn't exist.
    EXPECT_EQ(set.GetParamFact(Find("FootBottomToAnkle")), -1.0);  // A distance.
    EXPECT_EQ(set.GetParamFact(Find("Unknown")), -1.0);
}

TEST(FilterSets, AutomaticParamSetupCalculatesValuesFromParents)
{
    // Parameters form a tree. An automatic value is calculated from the value of the parent parameter. The
    // parameters in `cases` are automatic by default.
    KFilterSetBase edited;
    edited[Find("Damping")].mValue = 40;
    edited[Find("Stabilization")].mValue = 25;
    edited[Find("ScaleCompensation")].mValue = 7;
    // The state 1 means that this value isn't automatic.
    edited[Find("HipsDisplacementDamping")] = {1, 3.0};
    KFilterSetBase set;
    set.Copy(&edited);
    set.AutomaticParamSetup();

    const std::pair<const char*, double> cases[] = {
        {"Orientation", 0.1},              // A child of "Damping": 40% of the maximum, 0.25.
        {"WristDisplacementDamping", 40},  // A grandchild of "Damping".
        {"AnkleStabilizationTime", 0.75},  // 1 minus the factor of "Stabilization".
        {"ScaleCompensation", 100},        // The default, because there is no parent.
        {"HipsDisplacementDamping", 3},    // Keeps its value.
    };
    for (const auto& [name, value] : cases) EXPECT_DOUBLE_EQ(set[Find(name)].mValue, value) << name;
}

TEST(FilterSets, IsParamActiveReturnsFalseIfParamOrParentIsOff)
{
    KFilterSetBase set;
    EXPECT_TRUE(set.IsParamActive(-1));                     // Unknown parameters count as active.
    EXPECT_FALSE(set.IsParamActive(Find("FloorContact")));  // Off by default.
    // The parent of "FootBottomToAnkle" is "FloorContact", which is off. But plain parameters can't be
    // switched off, so they are always active.
    EXPECT_TRUE(set.IsParamActive(Find("FootBottomToAnkle")));
    EXPECT_TRUE(set.IsParamActive(Find("DisplacementMemory")));
    // Switches off the parent of "DisplacementMemory".
    set[Find("Displacement")].mState = 0;
    EXPECT_FALSE(set.IsParamActive(Find("DisplacementMemory")));
}
