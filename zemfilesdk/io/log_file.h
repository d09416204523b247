#pragma once

#include <cstdio>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message_emitter.h"

namespace zemsdk_vq_infra {

class KZemLocalizationManager;

/// Base class of listeners that log messages. The names that are passed to the constructors are ignored.
///
/// `KZemLogFile` and `KZemLogConsole` write a line like this for each message of the class "KZemLogMsg":
///
/// ```
/// 2005-01-31 23:59:59: WARNING: wood.tif is missing
/// ```
///
/// Texts of more than 1,023 bytes are cut.
class ZEMSDK_API KZemLogBase : public KZemMessageListener {
public:
    explicit KZemLogBase(const char* name = nullptr);
    ~KZemLogBase() override;

    /// Returns the translations of log messages, which the whole process shares.
    static KZemLocalizationManager* GetLocalizationManager();
};

/// Writes messages to a log file, without translating them. Ignores messages while no file is open.
class ZEMSDK_API KZemLogFile : public KZemLogBase {
public:
    explicit KZemLogFile(const char* name = nullptr);
    KZemLogFile(const KZemLogFile&) = delete;
    KZemLogFile& operator=(const KZemLogFile&) = delete;
    ~KZemLogFile() override;

    /// Closes the previous file and opens a new one. If `overwrite` is false, new lines are appended to the
    /// existing content.
    void SetFile(const char* fileName, bool overwrite = false);
    void CloseFile();

    void ReceiveLogMessage(KZemMessage* message) override;

private:
    KString mFileName;
    FILE* mStream = nullptr;
};

/// Writes messages to the standard error stream. Translates them if `GetLocalizationManager` has a
/// translation.
class ZEMSDK_API KZemLogConsole : public KZemLogBase {
public:
    explicit KZemLogConsole(const char* name = nullptr);

    void ReceiveLogMessage(KZemMessage* message) override;
};

/// Passes all messages to a function of the host, not only those of the class "KZemLogMsg".
class ZEMSDK_API KZemLogCallback : public KZemLogBase {
public:
    using Callback = void (*)(KZemMessage* message, void* user);

    explicit KZemLogCallback(const char* name = nullptr);

    void SetCallback(Callback function, void* user = nullptr);

    void ReceiveLogMessage(KZemMessage* message) override;

private:
    Callback mFunction = nullptr;
    void* mUser = nullptr;
};

}  // namespace zemsdk_vq_infra
