#pragma once

#include <functional>
#include <string>

#include <gtest/gtest.h>

#include "tests/attributes/manager_fixture.h"
#include "tests/io/plain_format.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/io/exporter.h"
#include "zemfilesdk/io/importer.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/io/stream_options_zem.h"

namespace scripted {

using namespace zemsdk_vq_infra;

/// The variants of the test format, relative to the first id of its readers or writers. `eForeign` and
/// `eNative` belong to a host. `eBuiltInForeign` and `eBuiltInNative` count as formats of the library, and
/// exist only in the tests of the exporter.
enum Kind { eForeign, eNative, eBuiltInForeign, eBuiltInNative };
/// The steps in which a reader or writer can fail. `eNowhere` means that all steps succeed.
enum Step { eNowhere, eMaking, eOpening, eOptions, eTransfer, eClosing };

/// Controls what the reader and the writer of the test format do, and records how they are called.
struct Script {
    Step failsAt = eNowhere;
    /// An error that is recorded in the step that fails or, if none fails, in `eTransfer`. -1 means no error.
    int error = -1;
    int major = 7;
    std::string content = "the new scene";
    std::function<void(KZemDocument*, KZemStreamOptions*)> duringTransfer = nullptr;
    /// If this isn't empty, the writer creates this file instead of the given one.
    std::string strayName = "";

    // Recorded by the reader and the writer.
    std::string name = "";
    int flags = 0;
    int optionsMade = 0;
    double rate = 0;
    std::string version = "";

    bool Passes(Step step, KError& record) const
    {
        const Step errorStep = failsAt == eNowhere ? eTransfer : failsAt;
        if (error >= 0 && step == errorStep) record.SetLastError(error, "its own text");
        return step != failsAt;
    }
};
inline Script script;

class Reader : public PlainReader {
public:
    using PlainReader::FileOpen;
    using PlainReader::PlainReader;

    bool FileOpen(char* name, EFileOpenSpecialFlags flags) override
    {
        script.flags = flags;
        return FileOpen(name);
    }
    bool FileOpen(char*) override
    {
        SetDefaultRenderResolution("Camera", "Fixed", 640, 480);
        return script.Passes(eOpening, GetError());
    }
    void GetVersion(int& major, int& minor, int& revision) override
    {
        major = script.major;
        minor = revision = 1;
    }
    KZemStreamOptions* GetReadOptions(bool) override
    {
        if (!script.Passes(eOptions, GetError())) return nullptr;
        ++script.optionsMade;
        auto* options = KZemStreamOptionsZemReader::Create(&mManager, "");
        options->mTakeInfo.Add(new KZemTakeInfo);
        options->mTakeInfo[0]->mName = "Walk";
        options->SetDocumentInfo(KZemDocumentInfo::Create(&mManager, ""));
        options->GetDocumentInfo()->mTitle = "Title";
        return options;
    }
    bool Read(KZemDocument* document, KZemStreamOptions* options) override
    {
        GetMessage() = "a message";
        if (script.duringTransfer) script.duringTransfer(document, options);
        return script.Passes(eTransfer, GetError());
    }
};

class Writer : public PlainWriter {
public:
    using PlainWriter::PlainWriter;

    /// The writer that was the last to create a file.
    inline static Writer* current = nullptr;

    bool FileCreate(char* name) override
    {
        current = this;
        script.name = name;
        return mFile.Open(script.strayName.empty() ? name : script.strayName.c_str(), "wb") &&
               script.Passes(eOpening, GetError());
    }
    bool Write(KZemDocument* document, KZemStreamOptions* options) override
    {
        GetMessage() = "a message";
        script.rate = mResamplingRate;
        script.version = mFileVersion.Buffer();
        const bool isWritten =
            mFile.Write(script.content.data(), script.content.size()) == script.content.size();
        if (script.duringTransfer) {
            mFile.Flush();
            script.duringTransfer(document, options);
        }
        return script.Passes(eTransfer, GetError()) && isWritten;
    }
    bool IsFileOpen() override { return mFile.IsOpened(); }
    bool FileClose() override { return mFile.Close() && script.Passes(eClosing, GetError()); }

private:
    KFile mFile;
};

template <class Base, class Made, class Front>
Base* CreateFor(KZemSdkManager& manager, Front&, int, int pluginID)
{
    return script.failsAt == eMaking ? nullptr : new Made(manager, pluginID);
}

template <class Base>
void* GetInfo(typename Base::KInfoRequest request, int subID)
{
    static const char* texts[] = {"foreign", "native", nullptr};
    static int isNative = 1;
    if (request == Base::eInfoNative) return subID == eNative ? &isNative : nullptr;
    return request == Base::eInfoVersions ? nullptr : texts;
}

/// Registers the test format in the manager, with `eForeign` and `eNative`.
class ScriptedFormatFixture : public ManagerFixture {
protected:
    ScriptedFormatFixture()
    {
        script = {};
        int count = 0;
        KZemIOPluginRegistry& registry = *manager->GetIOPluginRegistry();
        registry.RegisterReader(CreateFor<KZemReader, Reader, KZemImporter>, GetInfo<KZemReader>, firstReader,
                                count);
        registry.RegisterWriter(CreateFor<KZemWriter, Writer, KZemExporter>, GetInfo<KZemWriter>, firstWriter,
                                count);
    }

    const TemporaryFolder folder;
    int firstReader = 0;
    int firstWriter = 0;
    KZemDocument* document = KZemDocument::Create(manager, "");
    KZemImporter* importer = KZemImporter::Create(manager, "");
    KZemExporter* exporter = KZemExporter::Create(manager, "");
};

}  // namespace scripted
