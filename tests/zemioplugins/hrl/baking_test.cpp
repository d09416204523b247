#include "tests/zemioplugins/rig_fixture.h"

namespace zemsdk_vq_infra {
namespace {

class HrlBaking : public RigFixture {
protected:
    static void SetTriangulate(bool on)
    {
        KZemIOSettings::IOSettingsRef().SetBoolProp("Export|AdvOptGrp|Hrl|Triangulate", on);
    }

    /// Reads the points from the file without the library's reader.
    std::vector<RigCorner> ReadPoints()
    {
        std::vector<RigCorner> points;
        std::map<int, double> groups;
        std::istringstream text(folder.Read("out.hrl"));
        for (std::string code, value; std::getline(text, code) && std::getline(text, value);) {
            groups[std::stoi(code)] = std::atof(value.c_str());
            if (code == " 70" && value == "   192")
                points.push_back({int(points.size()), {groups[10], groups[30], -groups[20]}, {}});
        }
        return points;
    }
};

TEST_F(HrlBaking, ExportDoesNotChangeTheScene)
{
    BuildEverything();
    for (const bool triangulate : {true, false}) {
        SetTriangulate(triangulate);
        // `ExpectSceneStays` exports the scene twice, and expects equal files and an unchanged scene.
        ExpectSceneStays("out.hrl");
        // Two nodes share a mesh with 6 control points. Another node has a NURBS surface, which is written as
        // a mesh with 9.
        EXPECT_EQ(ReadPoints().size(), 6u + 6u + 9u);
    }
}

TEST_F(HrlBaking, ExportedPointsAreDeformedByTheSkin)
{
    for (const bool triangulate : {true, false}) {
        SetTriangulate(triangulate);
        // Poses a skinned mesh in several ways and calls the lambda each time. Compares the points in the
        // file with the expected positions, which Eigen calculates.
        ExpectRigAgrees([&] {
            EXPECT_TRUE(Export("out.hrl")) << message;
            return ReadPoints();
        });
    }
}

}  // namespace
}  // namespace zemsdk_vq_infra
