#include "zemfilesdk/io/native_formats_p.h"

#include <iterator>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/io/importer.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kReader5[] = "KZemReaderZem";
constexpr char kReader6[] = "KZemReaderZem6";
constexpr char kReader7[] = "KZemReaderZem7";

/// By sub-format.
constexpr EZemFileMode kFileModes[] = {eZemFileBinary, eZemFileAscii, eZemFileEncrypted};

/// Lets the engine read a stream that the reader needs afterwards: it can neither close nor change it.
class KBorrowedStream : public KFile {
public:
    explicit KBorrowedStream(KFile& stream) : mStream(stream) { Rewind(); }
    ~KBorrowedStream() override { Rewind(); }

    bool Close() override { return true; }
    uint64_t Read(void* buffer, uint64_t count) override { return mStream.Read(buffer, count); }
    char* ReadString(char* buffer, int size) override { return mStream.ReadString(buffer, size); }
    void Seek(kSeekPos origin, int64_t offset) override { mStream.Seek(origin, offset); }
    int64_t GetPosition() const override { return mStream.GetPosition(); }
    void SetPosition(int64_t offset) override { mStream.SetPosition(offset); }
    bool IsOpened() const override { return mStream.IsOpened(); }
    const KString& GetFullFileName() const override { return mStream.GetFullFileName(); }
    int GetError() const override { return mStream.GetError(); }
    void ClearError() override { mStream.ClearError(); }
    bool EndOfFile() const override { return mStream.EndOfFile(); }
    void* GetMemoryFileInfo(uint64_t& size) override { return mStream.GetMemoryFileInfo(size); }

private:
    void Rewind() { mStream.Seek(kSeekBegin, 0); }

    KFile& mStream;
};

template <typename Source>
KZemNativeProbe Probe(Source source, const char* readerOfVersion7)
{
    KZem file;
    file.Zem7Support(true);
    const bool isOpen = file.ProjectOpen(source, nullptr, false, false);
    if (!isOpen && file.GetLastErrorID() != KZem::eFileVersionNotSupportedYet) return {};

    int major = 0, minor = 0, revision = 0;
    KZem::ProjectConvertVersionNumber(file.ProjectGetSectionVersion(0), major, minor, revision);
    if (major > 7) return {nullptr, major};
    if (!isOpen) return {};
    return {major < 6 ? kReader5 : major == 6 ? kReader6 : readerOfVersion7, major};
}

}  // namespace

KString KZemResolveNativeName(const char* fileName)
{
    return KZemMakeFullPath(KZemGetCurrentDirectory(), fileName);
}

KZemNativeProbe KZemProbeNativeFile(const char* fileName, KFile* stream)
{
    if (fileName && *fileName) return Probe<const char*>(KZemResolveNativeName(fileName), kReader7);
    if (!stream) return {kReader6, 0};
    // The reader of version 7 opens named files only.
    KBorrowedStream borrowed(*stream);
    return Probe<KFile*>(&borrowed, kReader6);
}

KZemReader* KZemNativeFormats::CreateReader(KZemSdkManager& manager, KZemImporter& importer, int subID,
                                            int pluginID)
{
    const KZemNativeProbe probe = KZemProbeNativeFile(importer.GetFileName(), importer.GetFile());
    importer.mProbedMajorVersion = probe.mMajorVersion;
    if (!probe.mReaderClass) return nullptr;
    return KZemFormatBinding::CreateReader(probe.mReaderClass, manager, importer, subID, pluginID);
}

KZemWriter* KZemNativeFormats::CreateWriter(const char* className, KZemSdkManager& manager,
                                            KZemExporter& exporter, int subID, int pluginID)
{
    if (subID < 0 || size_t(subID) >= std::size(kFileModes)) return nullptr;
    return KZemFormatBinding::CreateNativeWriter(className, manager, exporter, kFileModes[subID], pluginID);
}

}  // namespace zemsdk_vq_infra
