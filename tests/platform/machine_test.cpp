#include "zemfilesdk/platform/machine.h"

using namespace zemsdk_vq_infra::platform;

TEST(Machine, InformationAboutProcessAndSystemIsPlausible)
{
    // The exact values depend on the machine. The program with this test is called "test_platform".
    EXPECT_NE(GetProgramPath().find("/test_platform"), std::string::npos);
    EXPECT_FALSE(GetHostName().empty());
    EXPECT_NE(GetProcessMask(), 0u);
    EXPECT_GT(GetFreeMemory(), 1024u * 1024u);
    int major = 0, minor = 0;
    GetSystemVersion(major, minor);
    EXPECT_GT(major, 0);
}
