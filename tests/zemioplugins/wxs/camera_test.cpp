#include "zemfilesdk/zemioplugins/wxs/wxsftk/camera.h"

#include "tests/zemioplugins/wxs/object_fixture.h"

namespace {

using namespace object_fixture;

class WxsCamera : public ObjectTest {
protected:
    ~WxsCamera() override { ReleaseCamerawxs(&mCamera); }
    camerawxs* mCamera = nullptr;
};

TEST_F(WxsCamera, GetCameraAndPutCameraKeepAllFieldsOrReportLackOfMemory)
{
    // The camera has a position, a target, a roll angle and a focal length. Its cone is visible, and it has a
    // near and a far range.
    const std::string file =
        Scene(Object("eye", Chunk(N_CAMERA, Floats(1, 2, 3, 4, 5, 6, 7, 80) + Chunk(CAM_SEE_CONE) +
                                                Chunk(CAM_RANGES, Floats(8, 9)))));
    GetCameraByIndexwxs(Load(file), 0, &mCamera);
    ASSERT_NE(mCamera, nullptr);
    // The file contains the focal length 80. The field of view is 2400 / 80 = 30 degrees.
    const camerawxs& c = *mCamera;
    EXPECT_EQ(Floats(c.position.x, c.target.z, c.roll, c.fov, c.nearrange, c.farrange),
              Floats(1, 6, 7, 30, 8, 9));
    databasewxs* target = Create();
    PutCamerawxs(target, mCamera);
    EXPECT_EQ(Save(target), file);
    // Copies the camera again, with one more available block of memory each time. Until there is enough
    // memory, the lack of memory must be reported.
    ExpectLackOfMemoryIsReported(file, GetCameraByIndexwxs, PutCamerawxs, ReleaseCamerawxs);
}

TEST_F(WxsCamera, PutCameraReplacesObjectWithSameNameAndKeepsItsExtendedData)
{
    const std::string other = Object("b", Chunk(N_CAMERA, Floats(0, 0, 0, 0, 0, 0, 0, 50)));
    databasewxs* database = Load(Scene(Object("a", Chunk(N_TRI_OBJECT, ExtendedData())) + other));
    // The scene contains the mesh "a" with extended data, and the camera "b". Getting a camera that doesn't
    // exist isn't an error, but getting the mesh as a camera is.
    GetCameraByNamewxs(database, "missing", &mCamera);
    GetCameraByIndexwxs(database, 1, &mCamera);
    GetCameraByNamewxs(database, "a", &mCamera);
    EXPECT_EQ(TakeErrors(), Codes{ERR_WRONG_OBJECT});
    EXPECT_EQ(mCamera, nullptr);

    // Replace the mesh "a" with a camera that has default values.
    InitCamerawxs(&mCamera);
    std::strcpy(mCamera->name, "a");
    PutCamerawxs(database, mCamera);
    // The new camera comes after all other objects.
    EXPECT_EQ(GetCameraCountwxs(database), 2u);
    EXPECT_EQ(NamesOf(database, GetCameraNameListwxs), (Names{"b", "a"}));
    const std::string defaults =
        Floats(0, 0, 0, 1, 1, 1, 0, 2400.0f / 45) + Chunk(CAM_RANGES, Floats(10, 1000));
    EXPECT_EQ(Save(database), Scene(other + Object("a", Chunk(N_CAMERA, defaults + ExtendedData()))));
}

TEST_F(WxsCamera, PutCameraRejectsDatabaseOfProject)
{
    // Unlike meshes, cameras can be put only into databases of scenes.
    InitCamerawxs(&mCamera);
    PutCamerawxs(Create(WXS_PROJECT_FILE), mCamera);
    EXPECT_EQ(TakeErrors(), Codes{ERR_WRONG_DATABASE});
}

}  // namespace
