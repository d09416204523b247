#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message.h"

namespace zemsdk_vq_infra {

class KError;
class KZemLocalization;

/// A message for a log: a text, an id under which it is translated, and a class such as "KZemLogMsg:Warning".
///
/// "{name}" in the text stands for the message's value of that name, and "\{" for a brace:
///
/// ```
/// KZemLogMsg* message = KZemLogMsg::CreateWarningLogMsg("{file} is missing");
/// manager->GetMessageEmitter().LogMessage(&message->Add("file", fileName));
/// ```
class ZEMSDK_API KZemLogMsg : public KZemMessage {
public:
    static KZemLogMsg* Create(const char* className);
    static KZemLogMsg* CreateDebugLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateInfoLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateWarningLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateErrorLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateErrorLogMsg(const KError& error, const char* id = nullptr);
    static KZemLogMsg* CreateFatalLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateJournalLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateInvalidImageFilesLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateInsufficientDiskErrorLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateInsufficientMemoryErrorLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreateZemOOPCrashErrorLogMsg(const char* text, const char* id = nullptr);
    static KZemLogMsg* CreatePluginErrorLogMsg(const char* text, int code, const char* id = nullptr);
    static KZemLogMsg* CreateProgressLogMsg(const char* text, double progress, const char* id = nullptr);
    static KZemLogMsg* CreateBeginOperationLogMsg(const char* text, const char* id, double granularity,
                                                  double initialCompleteness);
    static KZemLogMsg* CreateEndOperationLogMsg(const char* text, const char* id = nullptr);

    KString GetClassName() const override;

    /// Writes the text with its placeholders filled, and always a terminator. False when there is no text or
    /// it had to be cut.
    virtual bool Format(char* buffer, int size, const KZemLocalization* localization = nullptr) const;

    /// The word that is registered for the message's class, or "LOG". Valid until that registration changes.
    virtual const char* GetMessagePrefix() const;

    // For the whole process.

    static void RegisterMessagePrefix(const char* className, const char* prefix);
    static void UnregisterMessagePrefix(const char* className);

protected:
    KZemLogMsg();
    explicit KZemLogMsg(const char* className);
    ~KZemLogMsg() override;

private:
    /// Takes messages apart for a pipe, and rebuilds them.
    friend struct KZemMessageCodec;
};

}  // namespace zemsdk_vq_infra
