#include <string>

#include <unistd.h>

#include "zemfilesdk/shading/assets/asset_platform.h"

using quillmar::platform::core::io::FileDataStream;
using quillmar::platform::core::string::UTF8String;

TEST(AssetStream, FileDataStreamWritesIntoPipe)
{
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // This path leads to the end of the pipe that accepts data.
    FileDataStream stream(UTF8String(("/dev/fd/" + std::to_string(ends[1])).c_str()), L"wb");
    EXPECT_TRUE(stream.open() && stream.write("ab", 2) == 2 && stream.close());
    close(ends[1]);
    char text[4] = {};
    EXPECT_EQ(read(ends[0], text, 3), 2);
    close(ends[0]);
}
