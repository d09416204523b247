#pragma once

#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message.h"
#include "zemfilesdk/io/windows_names.h"

namespace zemsdk_vq_infra {

class KError;
class KZemLocalization;

// <windows.h> defines `GetClassName` as a macro.
#pragma push_macro("GetClassName")
#undef GetClassName

/// A log message. It consists of a text, an id for the translation of the text, and a class name such as
/// "KZemLogMsg:Warning".
///
/// The text can contain placeholders: "{name}" is replaced with the value that was added to the message under
/// this name. If a brace doesn't start a placeholder, write it as `\{`. An example:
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
    ZEMSDK_WINDOWS_NAMES(GetClassName)

    /// Writes the text to `buffer`, and ends it with a null character. Replaces the placeholders with their
    /// values. Uses the translations in `localization`, if there are any. Returns false if the message has no
    /// text, or if the text was cut because the buffer is too small.
    virtual bool Format(char* buffer, int size, const KZemLocalization* localization = nullptr) const;

    /// Returns the prefix that is registered for the class of the message, such as "WARNING", or "LOG" if
    /// there is none. The pointer is valid until this prefix is changed or removed.
    virtual const char* GetMessagePrefix() const;

    // Prefixes for message classes. The whole process shares them.

    static void RegisterMessagePrefix(const char* className, const char* prefix);
    static void UnregisterMessagePrefix(const char* className);

protected:
    KZemLogMsg();
    explicit KZemLogMsg(const char* className);
    ~KZemLogMsg() override;

private:
    /// Creates the log messages that are received through a pipe.
    friend struct KZemMessageCodec;
};

#pragma pop_macro("GetClassName")

}  // namespace zemsdk_vq_infra
