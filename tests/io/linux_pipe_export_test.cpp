// On Windows, folders can't contain pipes.

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/io/round_trip_fixture.h"

using namespace scripted;

TEST_F(RoundTrip, ExportWritesCompleteFileToNamedPipe)
{
    const std::string pipe = folder / "pipe.zem";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const int end = open(pipe.c_str(), O_RDWR | O_NONBLOCK);
    for (const int format : {kAscii6, kBinary7, kEncrypted7}) {
        exporter->SetFileFormat(format);
        ASSERT_TRUE(exporter->Initialize(pipe.c_str()) && exporter->Export(scene)) << format;
        // Read the file from the pipe, save it as "arrived.zem" and import it.
        std::string arrived(1 << 16, '\0');
        arrived.resize(size_t(std::max<ssize_t>(read(end, arrived.data(), arrived.size()), 0)));
        KZemScene* copy = KZemScene::Create(manager, "");
        EXPECT_TRUE(importer->Initialize(folder.Write("arrived.zem", arrived).c_str()) &&
                    importer->Import(copy));
        ExpectSameChildren(*scene->GetRootNode(), *copy->GetRootNode());
    }
    close(end);

    // If an export fails, the process at the other end of the pipe reads the end of the file, instead of
    // waiting forever.
    const pid_t reader = fork();
    if (reader == 0) {
        alarm(10);
        char byte;
        _exit(int(read(open(pipe.c_str(), O_RDONLY), &byte, 1)));
    }
    EXPECT_FALSE(exporter->Initialize(pipe.c_str()) && exporter->Export(nullptr));
    int status = -1;
    waitpid(reader, &status, 0);
    EXPECT_EQ(status, 0) << "the other process hasn't reached the end of the file";
    // The folder contains only the pipe and "arrived.zem".
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.Path()), {}), 2)
        << "unexpected files in the folder";
}
