#include "zemfilesdk/io/native_probe_p.h"

#include <string_view>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/fileio/engine.h"

namespace zemsdk_vq_infra {

namespace {

/// Lets the file engine read a stream, but not close it or write to it: a native reader needs the stream
/// afterwards.
class KBorrowedStream : public KFile {
public:
    explicit KBorrowedStream(KFile& stream)
    {
        mStream.Open(&stream);
        Rewind();
    }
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

    /// Wraps the host's stream, and catches its exceptions.
    KChainedFile mStream;
};

/// Whether a text file can have the layout of files before version 6. Returns false if the section
/// "Definitions" comes before the first node. Newer files have this section near the start, so this check is
/// faster than `KZemHasOlderLayout`, which has to read the whole file.
bool MayHaveOlderLayout(KFile* text)
{
    char piece[4096];
    bool isLineStart = true;
    text->Seek(kSeekBegin, 0);
    while (text->ReadString(piece, sizeof(piece))) {
        const std::string_view line(piece);
        if (isLineStart && line.rfind("Definitions:", 0) == 0) return false;
        if (isLineStart && line.rfind("Model:", 0) == 0) return true;
        isLineStart = !line.empty() && line.back() == '\n';
    }
    return true;
}

bool MayHaveOlderLayout(const char* name)
{
    KFile text;
    return !text.Open(name, "rb") || MayHaveOlderLayout(&text);
}

template <typename Source>
KZemNativeProbe Probe(Source source, int readerOfVersion7)
{
    KZem file;
    file.Zem7Support(true);
    const bool isOpen = file.ProjectOpen(source, nullptr, false, false);
    if (!isOpen && file.GetLastErrorID() != KZem::eFileVersionNotSupportedYet)
        return {0, 0, file.GetLastErrorString(), file.GetLastErrorID() == KZem::eFileNotOpened};

    int major = 0, minor = 0, revision = 0;
    KZem::ProjectConvertVersionNumber(file.ProjectGetSectionVersion(0), major, minor, revision);
    if (major > 7) return {0, major};
    if (!isOpen) return {};
    // The version in the header isn't enough to choose a reader. Hosts can create a file with a new version,
    // and export a scene with the older layout into it.
    if (major >= 6 && (file.IsBinary() || MayHaveOlderLayout(source)) && file.ProjectOpenMainSection() &&
        KZemHasOlderLayout(file))
        return {5, major};
    return {major < 6 ? 5 : major == 6 ? 6 : readerOfVersion7, major};
}

}  // namespace

KString KZemResolveNativeName(const char* fileName)
{
    return KZemMakeFullPath(KZemGetCurrentDirectory(), fileName);
}

bool KZemHasOlderLayout(const KZem& file)
{
    return file.FieldGetInstanceCount("Definitions") == 0 && file.FieldGetInstanceCount("Model") > 0;
}

KZemNativeProbe KZemProbeNativeFile(const char* fileName, KFile* stream)
{
    if (fileName && *fileName) return Probe<const char*>(KZemResolveNativeName(fileName), 7);
    if (!stream) return {6, 0};
    // The reader of version 7 can't read streams, so the reader of version 6 is used for them.
    KBorrowedStream borrowed(*stream);
    return Probe<KFile*>(&borrowed, 6);
}

}  // namespace zemsdk_vq_infra
