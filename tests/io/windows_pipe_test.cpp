#include <cstdlib>

#include "tests/io/pipe_fixture.h"
#include "zemfilesdk/io/message_pipe.h"

namespace {

/// Starts a program that copies the bytes of a file or pipe to another one. Tries again if the pipe doesn't
/// exist yet.
std::future<bool> Copy(const std::string& from, const std::string& to)
{
    const std::string program = "import sys; sys.stdout.buffer.write(sys.stdin.buffer.read())";
    const std::string command = "python3 -c \"" + program + "\" <" + from + " >" + to;
    return std::async(std::launch::async, [command] {
        for (int i = 0; i < 1000; ++i) {
            if (std::system(command.c_str()) == 0) return true;
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return false;
    });
}

TEST_F(NamedPipe, ExchangesMessagesWithOtherProcesses)
{
    // One process receives a message through the pipe, and another one sends it back.
    const std::string pipe = "\\\\.\\pipe\\" + log;
    const std::string file = runtime / "message";
    auto copied = Copy(pipe, file);
    ASSERT_TRUE(server.Open(log.c_str(), KZemNamedPipe::eServer));
    const Message sent(&KZemMessage::Create("Wind")->Add("from", "south"));
    ASSERT_TRUE(KZemPipeForwarder::WriteOneMessage(&server, sent.get()));
    server.Close();
    ASSERT_TRUE(copied.get());

    copied = Copy(file, pipe);
    ASSERT_TRUE(server.Open(log.c_str(), KZemNamedPipe::eServer));
    const Message received(KZemPipeRetransmitter::ReadOneMessage(&server, -1));
    ASSERT_TRUE(received);
    EXPECT_EQ(TextOf(*received, "from"), "south");
    EXPECT_TRUE(copied.get());
}

}  // namespace
