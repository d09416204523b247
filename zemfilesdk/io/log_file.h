#pragma once

#include <cstdio>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/message_emitter.h"

namespace zemsdk_vq_infra {

class KZemLocalizationManager;

/// A listener in which log messages end. The names that the constructors take are not kept.
///
/// File and console write a line for each message of the class "KZemLogMsg", its text cut at 1,023 bytes:
///
/// ```
/// 2005-01-31 23:59:59: WARNING: wood.tif is missing
/// ```
class ZEMSDK_API KZemLogBase : public KZemMessageListener {
public:
    explicit KZemLogBase(const char* name = nullptr);
    ~KZemLogBase() override;

    /// The translations of log texts, for the whole process.
    static KZemLocalizationManager* GetLocalizationManager();
};

/// Writes to a file, untranslated. Without an open file it ignores all messages.
class ZEMSDK_API KZemLogFile : public KZemLogBase {
public:
    explicit KZemLogFile(const char* name = nullptr);
    KZemLogFile(const KZemLogFile&) = delete;
    KZemLogFile& operator=(const KZemLogFile&) = delete;
    ~KZemLogFile() override;

    /// Closes the file before. Without `overwrite` the lines are appended to those that are there.
    void SetFile(const char* fileName, bool overwrite = false);
    void CloseFile();

    void ReceiveLogMessage(KZemMessage* message) override;

private:
    KString mFileName;
    FILE* mStream = nullptr;
};

/// Writes to standard error.
class ZEMSDK_API KZemLogConsole : public KZemLogBase {
public:
    explicit KZemLogConsole(const char* name = nullptr);

    void ReceiveLogMessage(KZemMessage* message) override;
};

/// Hands every message, of whatever class, to a function of the host.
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
