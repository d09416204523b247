// Tests for `KZemNamedPipe`, and for the messages that are sent through it.

#include <gtest/gtest.h>

#include <climits>
#include <future>
#include <optional>
#include <thread>

#include <sys/fsuid.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/message_log.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/message_pipe.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/pipe.h"

using namespace zemsdk_vq_infra;
using namespace std::chrono_literals;

namespace {

struct Destroyer {
    void operator()(KZemMessage* message) const { message->Destroy(); }
};
using Message = std::unique_ptr<KZemMessage, Destroyer>;

std::string TakeBlock(void* block, size_t size)
{
    const std::string bytes(static_cast<char*>(block), size);
    ZemSdkFree(block);
    return bytes;
}

Message Deserialize(const std::string& bytes)
{
    return Message(KZemPipeRetransmitter::ReadOneMessage(bytes.data(), int(bytes.size())));
}

std::string TextOf(const KZemMessage& message, const char* name)
{
    KString text = "(none)";
    message.Get(name, text);
    return text.Buffer();
}

std::string Read(KZemNamedPipe& pipe, size_t size)
{
    std::string bytes(size, '\0');
    bytes.resize(size_t(pipe.Read(bytes.data(), int(size))));
    return bytes;
}

bool Write(KZemNamedPipe& pipe, const std::string& bytes)
{
    return pipe.Write(bytes.data(), int(bytes.size())) == int(bytes.size());
}

class NamedPipe : public ManagerFixture {
protected:
    NamedPipe()
    {
        if (const char* before = getenv("XDG_RUNTIME_DIR")) mRuntimeBefore = before;
        setenv("XDG_RUNTIME_DIR", runtime.Path().c_str(), 1);
    }
    ~NamedPipe() override
    {
        mRuntimeBefore ? setenv("XDG_RUNTIME_DIR", mRuntimeBefore->c_str(), 1) : unsetenv("XDG_RUNTIME_DIR");
    }

    static std::future<bool> Serve(KZemNamedPipe& pipe, const std::string& name)
    {
        return std::async(std::launch::async,
                          [&pipe, name] { return pipe.Open(name.c_str(), KZemNamedPipe::eServer); });
    }

    /// Connects to a server. Tries again if the server isn't waiting yet.
    static bool Join(KZemNamedPipe& pipe, const std::string& name)
    {
        for (int i = 0; i < 5000 && !pipe.Open(name.c_str(), KZemNamedPipe::eClient); ++i)
            std::this_thread::sleep_for(5ms);
        return pipe.IsValid();
    }

    bool Connect(const std::string& name = "log")
    {
        auto served = Serve(server, name);
        return Join(client, name) && served.get();
    }

    TemporaryFolder runtime;
    const std::string sockets = platform::GetPrivateFolder(runtime.Path());
    KZemNamedPipe server;
    KZemNamedPipe client;

private:
    std::optional<std::string> mRuntimeBefore;
};

TEST_F(NamedPipe, FunctionsFailImmediatelyIfPipeIsNotConnected)
{
    // A pipe needs a name.
    EXPECT_FALSE(client.Open(nullptr, KZemNamedPipe::eServer));
    EXPECT_FALSE(client.Open("", KZemNamedPipe::eServer));
    // No server is waiting under this name.
    EXPECT_FALSE(client.Open("nobody", KZemNamedPipe::eClient));
    // The time-out -1 means to wait forever. But without a connection, the functions return immediately.
    EXPECT_FALSE(client.IsValid() || client.IsConnected() || client.IsDataAvailable(-1));
    EXPECT_FALSE(Write(client, "x"));
    EXPECT_EQ(Read(client, 1), "");
    EXPECT_FALSE(KZemPipeForwarder().Open(&client));
    EXPECT_FALSE(KZemPipeRetransmitter(&client).RetransmitPipeMessage(manager, -1));
    EXPECT_FALSE(KZemPipeRetransmitter().RetransmitPipeMessage(manager, -1));
}

TEST_F(NamedPipe, ConnectsAndTransfersBytesEvenIfNameIsInvalidAsFileName)
{
    // The name of a pipe can contain separators, and can be too long for a file name. `Connect` connects
    // `client` to `server` through a pipe with this name.
    for (const std::string& name : {std::string("log"), std::string("../a/b\\c%"), std::string(300, 'n')}) {
        ASSERT_TRUE(Connect(name)) << name;
        // In the previous connection, the server hasn't read all bytes. They don't appear in the new
        // connection.
        EXPECT_FALSE(server.IsDataAvailable(0)) << "found bytes of the previous connection";
        ASSERT_TRUE(Write(client, "0123456789"));
        EXPECT_TRUE(server.IsDataAvailable(-1));
        ASSERT_TRUE(Write(client, "abc"));
        // `Read` can return parts of several writes.
        EXPECT_EQ(Read(server, 4), "0123");
        EXPECT_EQ(Read(server, 7), "456789a");
        // The last two bytes, "bc", stay in the pipe.
        EXPECT_TRUE(server.IsDataAvailable(0));
        // Each server creates a socket file, which is deleted as soon as a client has connected.
        EXPECT_TRUE(std::filesystem::is_empty(sockets));
    }
}

TEST_F(NamedPipe, ConnectsIfFolderPathIsTooLongForSocketAddress)
{
    // The path in a socket's address is limited to 107 bytes.
    const std::string deep = runtime / std::string(150, 'd');
    std::filesystem::create_directory(deep);
    setenv("XDG_RUNTIME_DIR", deep.c_str(), 1);
    ASSERT_TRUE(Connect());
    ASSERT_TRUE(Write(client, "x"));
    EXPECT_EQ(Read(server, 1), "x");
}

TEST_F(NamedPipe, ServeTimesOutIfNoClientConnects)
{
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(platform::Pipe().Serve("log", 50));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);
    EXPECT_TRUE(std::filesystem::is_empty(sockets));
}

/// Opens a socket as another user. The socket listens at `path` if `listens` is true, otherwise it connects
/// to `path`. Returns -1 on failure.
int OpenAsStranger(const std::string& path, bool listens)
{
    sockaddr_un address{AF_UNIX, {}};
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const auto* place = reinterpret_cast<const sockaddr*>(&address);
    const int opened = socket(AF_UNIX, SOCK_STREAM, 0);
    const pid_t child = fork();
    if (child == 0) {
        if (seteuid(65534) != 0) _exit(1);
        setfsuid(0);  // Keep access to the folder, which is closed to other users.
        _exit(listens ? bind(opened, place, sizeof address) || listen(opened, 1)
                      : connect(opened, place, sizeof address));
    }
    int status = 1;
    if (child > 0 && waitpid(child, &status, 0) == child && status == 0) return opened;
    close(opened);
    return -1;
}

TEST_F(NamedPipe, RejectsServersAndClientsOfOtherUsers)
{
    // `OpenAsStranger` opens a socket as another user: a server if its last argument is true, otherwise a
    // client. The client of this user doesn't connect to the server of the other user.
    const int falseServer = geteuid() == 0 ? OpenAsStranger(sockets + "log.1.0", true) : -1;
    if (falseServer < 0) GTEST_SKIP() << "this process can't be another user";
    EXPECT_FALSE(client.Open("log", KZemNamedPipe::eClient));
    close(falseServer);
    std::filesystem::remove(sockets + "log.1.0");

    // Connect to the server as another user, as soon as the server waits for a client.
    auto served = Serve(server, "log");
    int falseClient = -1;
    while (falseClient < 0 && served.wait_for(5ms) == std::future_status::timeout) {
        for (const auto& entry : std::filesystem::directory_iterator(sockets))
            if (falseClient < 0) falseClient = OpenAsStranger(entry.path(), false);
    }
    ASSERT_GE(falseClient, 0);
    // The server has rejected this client, and waits for a client of its own user.
    ASSERT_TRUE(Join(client, "log") && served.get() && Write(server, "x"));
    EXPECT_EQ(Read(client, 1), "x");
    // 0 means that the server has closed the connection of the other user.
    char byte;
    EXPECT_EQ(recv(falseClient, &byte, 1, MSG_DONTWAIT), 0);
    close(falseClient);
}

TEST_F(NamedPipe, ServersCanShareNameAndUnusedSocketsAreDeleted)
{
    // Servers create sockets whose names consist of the name of the pipe and two numbers. These two sockets
    // have no server. The first one belongs to the pipe "log", and the second one to the pipe "log.0".
    for (const char* dead : {"log.0.0", "log.0.0.0"})
        ASSERT_EQ(mknod((sockets + dead).c_str(), S_IFSOCK | 0600, 0), 0);
    std::ofstream(sockets + "log.0.1") << "a file";

    // Two servers wait under the name "log", and each of them gets one of the clients.
    KZemNamedPipe secondServer, secondClient;
    auto served = Serve(secondServer, "log");
    auto alsoServed = Serve(server, "log");
    ASSERT_TRUE(Join(client, "log") && Join(secondClient, "log") && served.get() && alsoServed.get());
    ASSERT_TRUE(Write(server, "1") && Write(secondServer, "2"));
    const std::string heard = Read(client, 1) + Read(secondClient, 1);
    EXPECT_TRUE(heard == "12" || heard == "21") << heard;

    // The clients have deleted the unused socket of their pipe, but not that of the other pipe.
    EXPECT_FALSE(std::filesystem::exists(sockets + "log.0.0"));
    EXPECT_TRUE(std::filesystem::exists(sockets + "log.0.0.0"));
    // This file isn't a socket, so it isn't deleted either.
    EXPECT_TRUE(std::filesystem::exists(sockets + "log.0.1"));
}

TEST_F(NamedPipe, BothSidesCanWriteLargeDataBeforeReading)
{
    // Each side writes at least two million bytes, and reads only after that. So `Write` has to receive the
    // bytes of the other side meanwhile. Otherwise both sides would wait forever.
    ASSERT_TRUE(Connect());
    std::string up, down;
    for (int i = 0; up.size() < 3'000'000; ++i) up += std::to_string(i);
    down.assign(up.rbegin(), up.rend() - 1'000'000);
    auto other = std::async(std::launch::async,
                            [&] { return Write(client, up) && Read(client, down.size()) == down; });
    EXPECT_TRUE(Write(server, down) && Read(server, up.size()) == up);
    EXPECT_TRUE(other.get());
}

TEST_F(NamedPipe, ServerCanReadLastBytesAfterClientClosesPipe)
{
    ASSERT_TRUE(Connect());
    // The client hasn't written anything yet.
    EXPECT_FALSE(server.IsDataAvailable(10));
    // The client closes the pipe while the server writes. The server can still read the client's last bytes.
    ASSERT_TRUE(Write(client, "bye"));
    auto leaving = std::async(std::launch::async, [&] {
        Read(client, 1);
        client.Close();
    });
    EXPECT_FALSE(Write(server, std::string(4'000'000, 'x')));
    leaving.get();
    EXPECT_EQ(Read(server, 10), "bye");
    // Nothing is left to read, so the pipe isn't valid anymore.
    EXPECT_FALSE(server.IsValid());

    // The client closes the pipe without writing anything.
    ASSERT_TRUE(Connect());
    client.Close();
    EXPECT_FALSE(server.IsConnected());
    EXPECT_EQ(server.Write("x", 1), 0);
    EXPECT_FALSE(server.IsValid());
}

TEST_F(NamedPipe, ForwardedMessagesReachListenersOfReceivingManager)
{
    // A `KZemPipeForwarder` writes the messages of an emitter into a pipe. A `KZemPipeRetransmitter` reads
    // them from the pipe and sends them to the listeners of a manager.
    ASSERT_TRUE(Connect());
    KZemPipeForwarder forwarder(&client);
    KZemMessageEmitter emitter;
    emitter.AddListener(&forwarder);
    emitter.LogMessage(&KZemLogMsg::CreateWarningLogMsg("{a::b} is missing")->Add("a::b", "sail.tif"));
    emitter.LogMessage(KZemLogMsg::CreateErrorLogMsg("second"));
    // After `Close`, messages aren't forwarded, but the pipe is still open.
    forwarder.Close();
    emitter.LogMessage(KZemLogMsg::CreateErrorLogMsg("stays here"));

    MessageLog log;
    manager->GetMessageEmitter().AddListener(&log);
    KZemPipeRetransmitter retransmitter(&server);
    EXPECT_FALSE(retransmitter.RetransmitPipeMessage(nullptr, 0));
    while (retransmitter.RetransmitPipeMessage(manager, 0)) continue;
    EXPECT_EQ(log.Take(), MessageLog::Lines({"WARNING: sail.tif is missing", "ERROR: second"}));
    EXPECT_TRUE(retransmitter.IsValid());
    manager->GetMessageEmitter().RemoveListener(&log);

    // A large message arrives completely too.
    const std::string text(500'000, 't');
    const Message large(&KZemMessage::Create("Large")->Add("text", text.c_str()));
    auto sent = std::async(std::launch::async, KZemPipeForwarder::WriteOneMessage, &client, large.get());
    const Message read(KZemPipeRetransmitter::ReadOneMessage(&server, -1));
    EXPECT_TRUE(sent.get() && read && TextOf(*read, "text") == text);
}

TEST_F(NamedPipe, ReadOneMessageRejectsInvalidSizeOrContent)
{
    // In a pipe, each message starts with its size, a 32-bit integer. "abc" isn't a message, even if the size
    // is 3.
    for (const uint32_t length : {0u, 3u, 4u, uint32_t(INT_MAX), UINT32_MAX}) {
        ASSERT_TRUE(Connect());
        ASSERT_TRUE(client.Write(&length, 4) == 4 && Write(client, "abc"));
        client.Close();
        EXPECT_FALSE(KZemPipeRetransmitter::ReadOneMessage(&server, -1)) << length;
    }
}

TEST_F(NamedPipe, ExchangesMessagesWithOtherProcess)
{
    // The other process is a Python program, first as the client of the pipe, and then as the server.
    for (const std::string role : {"client", "server"}) {
        const std::string command =
            "python3 '" PIPE_PEER "' " + role + " '" + sockets + "' log >'" + runtime / "said" + "'";
        auto peer = std::async(std::launch::async, [&] { return std::system(command.c_str()); });
        KZemNamedPipe pipe;
        ASSERT_TRUE(role == "client" ? pipe.Open("log", KZemNamedPipe::eServer) : Join(pipe, "log"));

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

TEST(MessageSerializer, DeserializeCreatesMessageOfStoredClass)
{
    // Each case: the class in the record "ClassName", and the class of the message. An unknown class becomes
    // `KZemMessage`. Without the record, the message is null.
    const struct {
        const char* record;
        const char* made;
    } cases[] = {{"KZemLogMsg", "KZemLogMsg"}, {"KZemMessage", "KZemMessage"}, {"Other", "KZemMessage"}, {}};
    for (const auto& c : cases) {
        // A serialized message is a native file in memory.
        KZem file;
        ASSERT_TRUE(file.ProjectCreate(nullptr, 0, nullptr, true, false));
        if (c.record) file.FieldWriteS("ClassName", c.record);
        // Write the value "KZemMessageClass" twice: "A" and "B", in Base64. The second one is ignored.
        for (const char* text : {"QQA=", "QgA="}) {
            file.FieldWriteBegin("Property");
            file.FieldWriteS("KZemMessageClass");
            file.FieldWriteS(text);
            file.FieldWriteEnd();
        }
        void* block = nullptr;
        uint64_t size = 0;
        ASSERT_TRUE(file.ProjectClose(&block, &size));
        const Message message = Deserialize(TakeBlock(block, size));
        ASSERT_EQ(message != nullptr, c.made != nullptr);
        if (!message) continue;
        EXPECT_STREQ(message->GetClassName(), c.made);
        EXPECT_TRUE(message->IsClass("A"));
    }
}

TEST(MessageSerializer, TruncatedMessageIsReadCompletelyOrNotAtAll)
{
    void* block = nullptr;
    int size = 0;
    const Message whole(&KZemMessage::Create("A")->Add("last", "value"));
    ASSERT_TRUE(KZemMessageSerializer::Serialize(whole.get(), block, size));
    const std::string bytes = TakeBlock(block, size_t(size));
    ASSERT_TRUE(Deserialize(bytes));
    // Keep only the first `cut` bytes. If `Deserialize` returns a message, it must contain the last value.
    for (size_t cut = 0; cut < bytes.size(); ++cut) {
        const Message message = Deserialize(bytes.substr(0, cut));
        EXPECT_TRUE(!message || TextOf(*message, "last") == "value") << cut;
    }
}

}  // namespace
