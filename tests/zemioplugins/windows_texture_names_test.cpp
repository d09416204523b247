#include <gtest/gtest.h>

#include "tests/temporary_folder.h"
#include "zemfilesdk/zemioplugins/export_material.h"

using namespace zemsdk_vq_infra;

TEST(WindowsTextureNames, PathsThatDifferOnlyInCaseShareOneCopyOfImage)
{
    const TemporaryFolder folder;
    folder.Write("images/wood.png", "wood");
    KZemTextureNames names;
    const auto getCopy = [&](const char* image) {
        return names.Get((folder / image).c_str(), folder / "scene.wxs",
                         [](int number) { return "copy" + std::to_string(number) + ".png"; });
    };
    EXPECT_EQ(getCopy("images/wood.png"), "copy0.png");
    EXPECT_EQ(getCopy("Images/WOOD.PNG"), "copy0.png");
}
