#include "zemfilesdk/io/log_file.h"

#include "zemfilesdk/io/log_msg.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/ui/localization_manager.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kTextSize = 1024;
constexpr int kTimeStampSize = 20;

/// Copies a plain `KZemMessage` into a log message, so that it can be formatted. Hosts can create plain
/// messages with the class name "KZemLogMsg", which have to be logged too.
class KLogMsgCopy : public KZemLogMsg {
public:
    explicit KLogMsgCopy(const KZemMessage& message) { KZemMessage::operator=(message); }
};

void WriteLine(FILE* stream, const KZemLogMsg& message, const KZemLocalization* localization)
{
    char text[kTextSize] = "";
    char time[kTimeStampSize];
    message.Format(text, kTextSize, localization);
    std::fprintf(stream, "%s: %s: %s\n", KZemMessageListener::GetTimeStamp(time, kTimeStampSize),
                 message.GetMessagePrefix(), text);
    std::fflush(stream);
}

void Log(FILE* stream, const KZemMessage* message, const KZemLocalization* localization)
{
    if (!message || !message->IsClass("KZemLogMsg")) return;
    if (const auto* logMessage = dynamic_cast<const KZemLogMsg*>(message)) {
        WriteLine(stream, *logMessage, localization);
    } else {
        WriteLine(stream, KLogMsgCopy(*message), localization);
    }
}

}  // namespace

KZemLogBase::KZemLogBase(const char*) {}

KZemLogBase::~KZemLogBase() = default;

KZemLocalizationManager* KZemLogBase::GetLocalizationManager()
{
    // Never destroyed: destructors of static objects in the host can still log messages.
    static KZemLocalizationManager* const manager = [] {
        auto* created = new KZemLocalizationManager;
        created->SetLocalizationBaseNamePrefix("ZEMLOG");
        return created;
    }();
    return manager;
}

KZemLogFile::KZemLogFile(const char* name) : KZemLogBase(name) {}

KZemLogFile::~KZemLogFile()
{
    CloseFile();
}

void KZemLogFile::SetFile(const char* fileName, bool overwrite)
{
    CloseFile();
    mFileName = fileName;
    mStream = platform::OpenFile(mFileName.Buffer(), overwrite ? "w" : "a+");
}

void KZemLogFile::CloseFile()
{
    if (mStream) std::fclose(mStream);
    mStream = nullptr;
}

void KZemLogFile::ReceiveLogMessage(KZemMessage* message)
{
    if (mStream) Log(mStream, message, nullptr);
}

KZemLogConsole::KZemLogConsole(const char* name) : KZemLogBase(name) {}

void KZemLogConsole::ReceiveLogMessage(KZemMessage* message)
{
    Log(stderr, message, GetLocalizationManager()->GetCurrentLocalization());
}

KZemLogCallback::KZemLogCallback(const char* name) : KZemLogBase(name) {}

void KZemLogCallback::SetCallback(Callback function, void* user)
{
    mFunction = function;
    mUser = user;
}

void KZemLogCallback::ReceiveLogMessage(KZemMessage* message)
{
    if (mFunction) mFunction(message, mUser);
}

}  // namespace zemsdk_vq_infra
