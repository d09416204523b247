// Tests for `KZemNamedPipe`, and for the messages that are sent through it.

#include <gtest/gtest.h>

#include <climits>
#include <future>

#include "tests/io/message_log.h"
#include "tests/io/pipe_fixture.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/message_pipe.h"
#include "zemfilesdk/platform/pipe.h"

using namespace std::chrono_literals;

namespace {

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

TEST_F(NamedPipe, FunctionsFailImmediatelyIfPipeIsNotConnected)
{
    // A pipe needs a name.
    EXPECT_FALSE(client.Open(nullptr, KZemNamedPipe::eServer));
    EXPECT_FALSE(client.Open("", KZemNamedPipe::eServer));
    // No server is waiting under this name.
    EXPECT_FALSE(client.Open(log.c_str(), KZemNamedPipe::eClient));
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
    for (const std::string& name : {log, "../a/b\\c%" + log, std::string(300, 'n') + log}) {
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
        // On Linux, each server creates a socket file, which is deleted as soon as a client has connected.
        EXPECT_TRUE(std::filesystem::is_empty(sockets));
    }
}

TEST_F(NamedPipe, ServeTimesOutIfNoClientConnects)
{
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(platform::Pipe().Serve(log, 50));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 50ms);
    EXPECT_TRUE(std::filesystem::is_empty(sockets));
}

TEST_F(NamedPipe, ServersCanShareName)
{
    // Two servers wait under the same name, and each of them gets one of the clients.
    KZemNamedPipe secondServer, secondClient;
    auto served = Serve(secondServer, log);
    auto alsoServed = Serve(server, log);
    ASSERT_TRUE(Join(client, log) && Join(secondClient, log) && served.get() && alsoServed.get());
    ASSERT_TRUE(Write(server, "1") && Write(secondServer, "2"));
    const std::string heard = Read(client, 1) + Read(secondClient, 1);
    EXPECT_TRUE(heard == "12" || heard == "21") << heard;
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
