#include <cmath>
#include <numeric>

#include "tests/fileio/scene_bytes.h"
#include "tests/temporary_folder.h"

using namespace zemsdk_vq_infra;

TEST(X, Y)
{
    const auto write = [](KZem& file) {
        file.FieldWriteI("Number", 5);
        file.FieldWriteObjectBegin("Model", "Model::Cube", "Mesh");
        file.FieldWriteBegin("Points");
        std::vector<double> a(300, 2.5);
        file.CompressArrays(true);
        file.FieldWriteArrayD(300, a.data());
        file.FieldWriteEnd();
        file.FieldWriteObjectEnd();
        EXPECT_TRUE(file.ProjectCloseSection());
        EXPECT_TRUE(file.ProjectCreateExtensionSection());
        file.FieldWriteI("Number", 6);
    };
    std::cout << WalkRecords(WriteScene(write));
    std::cout << WalkRecords(WriteScene(write, eEncryptedScene), true);
    std::cout << WriteScene([](KZem& file) { file.FieldWriteI("Number", 5); }, eAsciiScene);
}
