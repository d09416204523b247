#include <sys/fsuid.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/io/pipe_fixture.h"
#include "zemfilesdk/io/log_msg.h"
#include "zemfilesdk/io/message_pipe.h"

using namespace std::chrono_literals;

namespace {

TEST_F(NamedPipe, ConnectsIfFolderPathIsTooLongForSocketAddress)
{
    // The path in a socket's address is limited to 107 bytes.
    const std::string deep = runtime / std::string(150, 'd');
    std::filesystem::create_directory(deep);
    const EnvironmentVariable deepFolder("XDG_RUNTIME_DIR", deep);
    ASSERT_TRUE(Connect());
    ASSERT_TRUE(Write(client, "x"));
    EXPECT_EQ(Read(server, 1), "x");
}

/// Opens a socket as another user. The socket listens at `path` if `listens` is true, otherwise it connects
/// to `path`. Returns -1 on failure.
int OpenAsOtherUser(const std::string& path, bool listens)
{
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const auto* socketAddress = reinterpret_cast<const sockaddr*>(&address);
    const int opened = socket(AF_UNIX, SOCK_STREAM, 0);
    const pid_t child = fork();
    if (child == 0) {
        if (seteuid(65534) != 0) _exit(1);
        setfsuid(0);  // Keep access to the folder, which is closed to other users.
        _exit(listens ? bind(opened, socketAddress, sizeof address) || listen(opened, 1)
                      : connect(opened, socketAddress, sizeof address));
    }
    int status = 1;
    if (child > 0 && waitpid(child, &status, 0) == child && status == 0) return opened;
    close(opened);
    return -1;
}

TEST_F(NamedPipe, RejectsServersAndClientsOfOtherUsers)
{
    // `OpenAsOtherUser` opens a socket as another user: a server if its last argument is true, otherwise a
    // client. The client of this user doesn't connect to the server of the other user.
    const int otherServer = geteuid() == 0 ? OpenAsOtherUser(sockets + log + ".1.0", true) : -1;
    if (otherServer < 0) GTEST_SKIP() << "this process can't be another user";
    EXPECT_FALSE(client.Open(log.c_str(), KZemNamedPipe::eClient));
    close(otherServer);
    std::filesystem::remove(sockets + log + ".1.0");

    // Connect to the server as another user, as soon as the server waits for a client.
    auto served = Serve(server, log);
    int otherClient = -1;
    while (otherClient < 0 && served.wait_for(5ms) == std::future_status::timeout) {
        for (const auto& entry : std::filesystem::directory_iterator(sockets))
            if (otherClient < 0) otherClient = OpenAsOtherUser(entry.path(), false);
    }
    ASSERT_GE(otherClient, 0);
    // The server has rejected this client, and waits for a client of its own user.
    ASSERT_TRUE(Join(client, log) && served.get() && Write(server, "x"));
    EXPECT_EQ(Read(client, 1), "x");
    // 0 means that the server has closed the connection of the other user.
    char byte;
    EXPECT_EQ(recv(otherClient, &byte, 1, MSG_DONTWAIT), 0);
    close(otherClient);
}

TEST_F(NamedPipe, ConnectDeletesUnusedSocketsOfPipe)
{
    // Servers create sockets whose names consist of the name of the pipe and two numbers. These two sockets
    // have no server. The first one belongs to the pipe with the name `log`, and the second one to the pipe
    // `log + ".0"`.
    for (const char* dead : {".0.0", ".0.0.0"})
        ASSERT_EQ(mknod((sockets + log + dead).c_str(), S_IFSOCK | 0600, 0), 0);
    std::ofstream(sockets + log + ".0.1") << "a file";

    // Connecting deletes the unused socket of the pipe, but not that of the other pipe.
    ASSERT_TRUE(Connect());
    EXPECT_FALSE(std::filesystem::exists(sockets + log + ".0.0"));
    EXPECT_TRUE(std::filesystem::exists(sockets + log + ".0.0.0"));
    // This file isn't a socket, so it isn't deleted either.
    EXPECT_TRUE(std::filesystem::exists(sockets + log + ".0.1"));
}

TEST_F(NamedPipe, ExchangesMessagesWithOtherProcess)
{
    // The other process is a Python program, first as the client of the pipe, and then as the server.
    for (const std::string role : {"client", "server"}) {
        const std::string command =
            "python3 '" PIPE_PEER "' " + role + " '" + sockets + "' " + log + " >'" + runtime / "said" + "'";
        auto peer = std::async(std::launch::async, [&] { return std::system(command.c_str()); });
        KZemNamedPipe pipe;
        ASSERT_TRUE(role == "client" ? pipe.Open(log.c_str(), KZemNamedPipe::eServer) : Join(pipe, log));

        const Message sent(&KZemLogMsg::Create("Wind")->Add("progress", 7).Add("from", "south"));
        ASSERT_TRUE(KZemPipeForwarder::WriteOneMessage(&pipe, sent.get()));
        const Message answer(KZemPipeRetransmitter::ReadOneMessage(&pipe, -1));
        ASSERT_TRUE(answer) << role;
        // The other process replaces "south" with "north". It ends after half of another message.
        EXPECT_EQ(TextOf(*answer, "from"), "north");
        EXPECT_FALSE(KZemPipeRetransmitter::ReadOneMessage(&pipe, -1));
        EXPECT_FALSE(KZemPipeForwarder::WriteOneMessage(&pipe, sent.get()) || pipe.IsValid());

        // The other process has printed the message that it has received.
        EXPECT_EQ(peer.get(), 0);
        EXPECT_EQ(runtime.Read("said"), R"(ClassName KZemLogMsg b''
Property KZemMessageClass b'Wind\x00'
Property from b'south\x00'
Property progress b'7\x00'
)");
    }
}

}  // namespace
