#include "zemfilesdk/io/message.h"

#include <cstring>
#include <memory>
#include <regex>

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/message_log.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/io/log_file.h"
#include "zemfilesdk/shading/ui/localization.h"
#include "zemfilesdk/shading/ui/localization_manager.h"

using namespace zemsdk_vq_infra;

namespace {

using Lines = MessageLog::Lines;
using Messages = ManagerFixture;

struct OpenMessage : KZemMessage {
    explicit OpenMessage(const char* className = "Test") : KZemMessage(className) {}
    using KZemMessage::Serialize;
    using KZemMessage::Unserialize;
};

/// Replaces the time at the start of each line with "@".
std::string WithoutTimes(const std::string& log)
{
    return std::regex_replace(log, std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d: )"), "@");
}

TEST(Message, GetConvertsValuesToRequestedType)
{
    OpenMessage message;
    // The second "n" is ignored.
    message.Add("n", 5).Add("n", 6).Add("d", 0.5).Add("b", true).Add("t", "12 cm").Add("raw", "ab\0c", 4);
    // Each case: the name of the value, and the value as a string, int, double and bool. Values are stored as
    // text, and only the text "true" is converted to true.
    const struct {
        const char* name;
        const char* text;
        int whole;
        double real;
        bool flag;
    } cases[] = {
        {"n", "5", 5, 5, false},       {"d", "0.500000", 0, 0.5, false}, {"b", "true", 0, 0, true},
        {"t", "12 cm", 12, 12, false}, {"raw", "ab", 0, 0, false},
    };
    KString text;
    int whole = -1;
    double real = -1;
    bool flag = false;
    for (const auto& c : cases) {
        ASSERT_TRUE(message.Get(c.name, text) && message.Get(c.name, whole) && message.Get(c.name, real) &&
                    message.Get(c.name, flag));
        EXPECT_EQ(std::tuple(std::string(text), whole, real, flag),
                  std::tuple(c.text, c.whole, c.real, c.flag));
    }
    // Names are case-sensitive.
    EXPECT_FALSE(message.Get("N", text));

    // Binary data is returned completely, including bytes that are 0.
    void* data = nullptr;
    ASSERT_TRUE(message.Get("raw", data, whole));
    EXPECT_EQ(std::string(static_cast<char*>(data), whole), std::string("ab\0c", 4));
    ZemSdkFree(data);
}

TEST(Message, SerializeWritesBase64AndUnserializeRejectsInvalidBase64)
{
    // The Base64 text contains the characters of a string with the null character at its end, or the bytes of
    // a number.
    EXPECT_STREQ(OpenMessage::Serialize("hi"), "aGkA");
    EXPECT_STREQ(OpenMessage::Serialize(1), "AQAAAA==");
    double real = 0;
    OpenMessage::Unserialize(OpenMessage::Serialize(0.1), real);
    EXPECT_EQ(real, 0.1);

    // Invalid Base64 results in empty values, and in a size of -1.
    for (const char* broken : {"aGk", "aGkAaG!A"}) {
        KString text = "old";
        void* data = nullptr;
        int size = 0;
        OpenMessage::Unserialize(broken, text);
        OpenMessage::Unserialize(broken, real);
        OpenMessage::Unserialize(broken, data, size);
        EXPECT_TRUE(text.IsEmpty() && real == 0 && size == -1 && *static_cast<char*>(data) == 0) << broken;
        ZemSdkFree(data);
    }
}

TEST(Message, IsClassMatchesFullNameAndEachPartBetweenColons)
{
    const OpenMessage message("Log:Warning:Loud");
    for (const char* name : {"Log:Warning:Loud", "Log", "Warning", "Loud"})
        EXPECT_TRUE(message.IsClass(name));
    for (const char* name : {"Log:Warning", "log", "Warn", ""}) EXPECT_FALSE(message.IsClass(name)) << name;
}

TEST(Message, FormatReplacesPlaceholdersAndTruncatesText)
{
    // Each message contains the values "a", "n" and "empty", which are "{n}x", 7 and an empty string. Each
    // case: the text of the message, the size of the buffer, the text in the buffer, and the result of
    // `Format`.
    const struct {
        const char* raw;
        int size;
        const char* text;
        bool fits;
    } cases[] = {
        // Placeholders in values aren't replaced, such as "{n}" in the value of "a".
        {"{a}.{n}", 32, "{n}x.7", true},
        // A backslash before "{" keeps the placeholder, and is removed.
        {"\\{a} \\n \\\\{n}\\", 32, "{a} \\n \\{n}\\", true},
        // Braces stay in the text if there is no value with the name between them. In "{{a}}", this name is
        // "{a".
        {"{none} {} {a", 32, "{none} {} {a", true},
        {"{{a}}", 32, "{{a}}", true},
        // The buffer has `size` bytes, including the null character at the end.
        {"abc", 4, "abc", true},
        {"abcd", 4, "abc", false},
        {"a{a}", 4, "a{n", false},
        {"abc{empty}", 4, "abc", true},
        {"a", 1, "", false},
        // An empty message fits, but `Format` returns false anyway.
        {"", 4, "", false},
    };
    for (const auto& c : cases) {
        KZemLogMsg* message = KZemLogMsg::CreateInfoLogMsg(c.raw);
        message->Add("a", "{n}x").Add("n", 7).Add("empty", "");
        std::vector<char> buffer(c.size, '?');
        EXPECT_EQ(message->Format(buffer.data(), c.size), c.fits) << c.raw;
        EXPECT_STREQ(buffer.data(), c.text);
        message->Destroy();
    }
}

TEST_F(Messages, FormatTranslatesTextAndPlaceholderValues)
{
    // Add translations for the id "id", the text "{file} is missing" and the value "wood".
    const std::unique_ptr<KZemLocalization> french(KZemLocalization::Create("fra"));
    for (const auto& [id, target] :
         {std::pair("id", "{file} manque"), std::pair("{file} is missing", "perdu: {file}"),
          std::pair("wood", "bois")}) {
        french->AddLocalizedMessage(id, "", target);
    }
    // Each case: the text and the id of the message, the value of "file", and the formatted text.
    const struct {
        const char *text, *id, *file, *line;
    } cases[] = {
        // The translation is found by the id of the message, or else by its text.
        {"{file} is missing", "id", "wood", "bois manque"},
        {"{file} is missing", "other id", "wood", "perdu: bois"},
        {"{file} is there", nullptr, "oak", "oak is there"},
        // An empty text isn't translated, although the id has a translation.
        {"", "id", "wood", ""},
    };
    for (const auto& c : cases) {
        KZemLogMsg* message = KZemLogMsg::CreateInfoLogMsg(c.text, c.id);
        message->Add("file", c.file);
        char buffer[64];
        EXPECT_EQ(message->Format(buffer, sizeof(buffer), french.get()), *c.line != 0);
        EXPECT_STREQ(buffer, c.line);
        message->Destroy();
    }
}

TEST_F(Messages, LogConsoleTranslatesWithCurrentLocalization)
{
    const TemporaryFolder folder;
    folder.Write("ZEMLOG-fra.xlf", "<xliff><file source-language='eng'><trans-unit id='missing'>"
                                   "<target>perdu</target></trans-unit></file></xliff>");
    KZemLocalizationManager* translations = KZemLogBase::GetLocalizationManager();
    translations->SetLocalizationRepositoryFolder(folder.Path().c_str());
    translations->ResetKnownLocales();
    ASSERT_TRUE(translations->SetCurrentLocalization("fra"));
    KZemLogConsole console;
    KZemMessageEmitter emitter;
    emitter.AddListener(&console);
    testing::internal::CaptureStderr();
    emitter.LogMessage(KZemLogMsg::CreateInfoLogMsg("missing"));
    // `WithoutTimes` replaces the time with "@".
    EXPECT_EQ(WithoutTimes(testing::internal::GetCapturedStderr()), "@INFO: perdu\n");
    translations->ResetKnownLocales();
}

TEST_F(Messages, LogMessagesStartWithPrefixOfTheirClass)
{
    // `MessageLog` stores each message with its prefix.
    MessageLog log;
    KZemMessageEmitter emitter;
    emitter.AddListener(&log);
    emitter.LogMessage(
        KZemLogMsg::CreateBeginOperationLogMsg("{granularity} {initial_completeness}", "id", 1, 2));
    emitter.LogMessage(
        KZemLogMsg::CreatePluginErrorLogMsg("{KZemLogMsgMessageCode} {KZemLogMsgID}", 3, "id"));
    // Replace "PROGRESS", the default prefix of progress messages.
    KZemLogMsg::RegisterMessagePrefix("KZemLogMsg:Progress", "BUSY");
    emitter.LogMessage(KZemLogMsg::CreateProgressLogMsg("{progress}", 0.25));
    // Destroying the last manager removes the default prefixes, such as "WARNING".
    std::exchange(manager, nullptr)->Destroy();
    emitter.LogMessage(KZemLogMsg::CreateWarningLogMsg("late"));
    // If no prefix is registered for a class, such as that of plug-in errors, the messages start with "LOG".
    EXPECT_EQ(log.Take(), Lines({"BEGIN-OP: 1.000000 2.000000", "LOG: 3 id", "BUSY: 0.250000", "LOG: late"}));
}

TEST_F(Messages, ListenersCanBeRemovedWhileMessageIsSent)
{
    // When `remover` receives a message, it removes itself and the listener `other`, and destroys `other`.
    struct Remover : KZemMessageListener {
        void ReceiveLogMessage(KZemMessage*) override
        {
            emitter.RemoveListener(this);
            emitter.RemoveListener(other.get());
            other.reset();
        }
        KZemMessageEmitter emitter;
        std::unique_ptr<MessageLog> other = std::make_unique<MessageLog>();
    } remover;
    MessageLog log;
    // `log` is added twice, so it receives "a" twice.
    KZemMessageListener* listeners[] = {&remover, &log, remover.other.get(), &log};
    for (KZemMessageListener* listener : listeners) remover.emitter.AddListener(listener);
    remover.emitter.LogMessage(KZemLogMsg::CreateInfoLogMsg("a"));
    // This removes `log` only once.
    remover.emitter.RemoveListener(&log);
    remover.emitter.LogMessage(KZemLogMsg::CreateInfoLogMsg("b"));
    EXPECT_EQ(log.Take(), Lines({"INFO: a", "INFO: a", "INFO: b"}));
    // `log` is the only listener that is left.
    EXPECT_EQ(remover.emitter.GetListener(1), nullptr);
}

TEST_F(Messages, LogFileAndConsoleWriteOnlyLogMessages)
{
    const TemporaryFolder folder;
    KZemLogFile file;
    KZemLogConsole console;
    KZemLogCallback callback;
    int calls = 0;
    callback.SetCallback([](KZemMessage*, void* count) { ++*static_cast<int*>(count); }, &calls);
    KZemMessageEmitter emitter;
    emitter.AddListener(&file);
    emitter.LogMessage(KZemLogMsg::CreateInfoLogMsg("no file yet"));
    emitter.AddListener(&console);
    emitter.AddListener(&callback);

    file.SetFile(folder.Write("log", "old\n").c_str(), false);
    testing::internal::CaptureStderr();
    emitter.LogMessage(KZemLogMsg::CreateWarningLogMsg("100%s"));
    // The file and the console ignore these two messages.
    emitter.LogMessage(KZemMessage::Create("Other"));
    emitter.LogMessage(nullptr);
    // The class "KZemLogMsg:Fatal" makes this one a log message.
    emitter.LogMessage(&KZemMessage::Create("KZemLogMsg:Fatal")->Add("KZemLogMsgRawMessage", "plain"));
    emitter.LogMessage(KZemLogMsg::CreateErrorLogMsg(std::string(1024, 'x').c_str()));
    // `WithoutTimes` replaces the time with "@". Texts are cut after 1023 bytes.
    const std::string lines = "@WARNING: 100%s\n@FATAL: plain\n@ERROR: " + std::string(1023, 'x') + "\n";
    EXPECT_EQ(WithoutTimes(testing::internal::GetCapturedStderr()), lines);
    EXPECT_EQ(WithoutTimes(folder.Read("log")), "old\n" + lines);
    // The callback has received all five messages, including the null pointer.
    EXPECT_EQ(calls, 5);

    // The second argument means to overwrite the file.
    file.SetFile((folder / "log").c_str(), true);
    EXPECT_EQ(folder.Read("log"), "");
}

TEST_F(Messages, SetMessageEmitterAddsListenersOfPreviousEmitterToNewOne)
{
    MessageLog log;
    manager->GetMessageEmitter().AddListener(&log);
    // Set a new emitter, then the same one again, and then null, which makes the manager create an emitter.
    auto* own = new KZemMessageEmitter;
    for (KZemMessageEmitter* emitter : {own, own, static_cast<KZemMessageEmitter*>(nullptr)}) {
        EXPECT_TRUE(manager->SetMessageEmitter(emitter));
        EXPECT_TRUE(!emitter || emitter == &manager->GetMessageEmitter());
        // `EmitMessage` sends the message to the listeners of the manager's emitter.
        KZemObject::Create(manager, "object")->EmitMessage(KZemLogMsg::CreateDebugLogMsg("here"));
        EXPECT_EQ(log.Take(), Lines({"DEBUG: here"}));
    }
}

}  // namespace
