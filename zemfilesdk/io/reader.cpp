#include "zemfilesdk/io/reader.h"

#include <algorithm>
#include <string_view>
#include <typeinfo>
#include <unordered_map>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/scene/node.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[KZemReader::eErrorCount] = {
    "File is corrupted",
    "File version is not supported yet",
    "File version is not supported anymore",
    "File not opened",
    "File not created",
    "Wrong password",
    "Stream options not set",
    "Invalid document handle",
    "Document other than scene are not supported",
    "Unidentified error",
    "",
    "Some of the file could not be read",
};

constexpr size_t kCopyChunkSize = 32768;

/// The file name for the copy of a stream that has no name. Users can see it, because some readers name a
/// node after the file.
constexpr const char* kNameOfNameless = "Zem";

/// Whether the stream certainly reads the file to which its name refers. If so, the contents of the stream
/// and the file needn't be compared. Returns false for classes derived from `KFile`, since they can read from
/// any source. Also returns false for relative names, since the current folder might have changed.
bool IsFileOnDisk(const KFile& stream)
{
    return typeid(stream) == typeid(KFile) && stream.IsOpened() &&
           !GetIsRelativePath(stream.GetFullFileName());
}

/// Compares the stream with the file, chunk by chunk, up to the first difference. Returns the number of bytes
/// before the first chunk that differs. `chunk` then contains this chunk of the stream, or is empty if the
/// stream has ended.
uint64_t ReadAlike(KChainedFile& stream, KFile& file, std::vector<char>& chunk)
{
    std::vector<char> expected(kCopyChunkSize);
    for (uint64_t count = 0;; count += chunk.size()) {
        chunk.resize(kCopyChunkSize);
        chunk.resize(stream.Read(chunk.data(), chunk.size()));
        if (chunk.empty() || file.Read(expected.data(), chunk.size()) != chunk.size() ||
            !std::equal(chunk.begin(), chunk.end(), expected.begin()))
            return count;
    }
}

/// Copies the rest of `from`, but at most `most` bytes. Returns false if reading or writing fails.
template <class Source>
bool Copy(Source& from, uint64_t most, KFile& to)
{
    std::vector<char> chunk(kCopyChunkSize);
    while (const uint64_t count = from.Read(chunk.data(), std::min<uint64_t>(most, chunk.size()))) {
        if (to.Write(chunk.data(), count) != count) return false;
        most -= count;
    }
    return from.GetError() == 0;
}

/// Creates an empty file that only the current user can access, and returns its path. The file has the name
/// of the stream if possible.
std::string MakeFileIn(const std::string& folder, const KString& streamName)
{
    const std::string made = platform::MakeTemporaryFile(folder, "stream");
    for (const std::string& name :
         {std::string(ExtractFileName(streamName).Buffer()), std::string(kNameOfNameless)}) {
        if (!made.empty() && !name.empty() && platform::RenameFile(made, folder + name)) return folder + name;
    }
    return made;
}

}  // namespace

KZemReader::KZemReader(KZemSdkManager& manager, int pluginID)
    : mManager(manager), mError(kErrorTexts, eErrorCount), mPluginID(pluginID)
{
}

KZemReader::~KZemReader()
{
    for (const std::string& folder : mTemporaryFolders) platform::DeleteFolder(folder, true);
}

void KZemReader::GetVersion(int& major, int& minor, int& revision)
{
    major = minor = revision = 0;
}

bool KZemReader::FileOpen(char* name, EFileOpenSpecialFlags)
{
    return FileOpen(name);
}

bool KZemReader::FileOpen(KFile* stream)
{
    if (!stream) return false;
    // `KChainedFile` catches exceptions that the host's stream throws, and treats them as read errors.
    KChainedFile source;
    source.Open(stream);
    KString name = source.GetFullFileName();
    KFile file;
    const bool hasFile = platform::IsRegularFile(name.Buffer()) && file.Open(name, "rb");
    if (hasFile && IsFileOnDisk(*stream)) return FileOpen(name.Buffer());

    source.ClearError();
    source.Seek(kSeekBegin, 0);
    std::vector<char> chunk;
    const uint64_t alike = ReadAlike(source, file, chunk);
    const bool isWhole = chunk.empty() && source.GetError() == 0;
    if (char next = 0; hasFile && isWhole && file.Read(&next, 1) == 0) return FileOpen(name.Buffer());

    // Use a private folder, so that other users can't put files next to the copy. Otherwise the reader could
    // open these files, for example as textures.
    const std::string folder = platform::MakeTemporaryFolder("", "kzemreader");
    if (folder.empty()) return false;
    mTemporaryFolders.push_back(folder);
    name = MakeFileIn(folder, name).c_str();
    KFile copy;
    if (name.IsEmpty() || !copy.Open(name, "wb")) return false;
    // Some streams can't be rewound to their start. The first `alike` bytes of the stream and the file are
    // equal, so copy them from the file. Copy only the rest from the stream.
    file.SetPosition(0);
    return Copy(file, alike, copy) && copy.Write(chunk.data(), chunk.size()) == chunk.size() &&
           Copy(source, UINT64_MAX, copy) && copy.Close() && FileOpen(name.Buffer());
}

bool KZemReader::FileOpen(KFile* stream, EFileOpenSpecialFlags)
{
    return FileOpen(stream);
}

bool KZemReader::IsCopyOfStream(const char* fileName) const
{
    const std::string name = KFullPath(fileName).Buffer();
    return std::any_of(mTemporaryFolders.begin(), mTemporaryFolders.end(),
                       [&name](const std::string& folder) {
                           return name.rfind(KFullPath(folder.c_str()).Buffer(), 0) == 0;
                       });
}

void KZemReader::PluginReadParameters(KZemObject&) {}

bool KZemReader::GetAxisInfo(KZemAxisSystem*, KZemSystemUnit*)
{
    return false;
}

bool KZemReader::GetStatistics(KZemStatistics*)
{
    return false;
}

bool KZemReader::CheckDuplicateNodeNames(KZemNode* root, KString& message)
{
    bool isUnique = true;
    std::unordered_map<std::string_view, int> counts;
    std::vector<KZemNode*> pending = {root};
    while (!pending.empty()) {
        KZemNode* node = pending.back();
        pending.pop_back();
        if (!node) continue;
        if (++counts[node->GetName()] == 2) {
            message += KString("\n    ") + node->GetName();
            isUnique = false;
        }
        for (int i = node->GetChildCount(); i-- > 0;) pending.push_back(node->GetChild(i));
    }
    return isUnique;
}

bool KZemReader::IsGenuine() const
{
    return mManager.GetIOPluginRegistry()->ReaderIsGenuine(mPluginID);
}

bool KZemReader::GetDefaultRenderResolution(KString& cameraName, KString& resolutionMode, double& w,
                                            double& h) const
{
    if (!mDefaultRenderResolution.mValid) return false;
    cameraName = mDefaultRenderResolution.mCameraName;
    resolutionMode = mDefaultRenderResolution.mResolutionMode;
    w = mDefaultRenderResolution.mResolutionW;
    h = mDefaultRenderResolution.mResolutionH;
    return true;
}

void KZemReader::SetDefaultRenderResolution(const char* cameraName, const char* resolutionMode, double w,
                                            double h)
{
    if (!mDefaultRenderResolution.mValid) mDefaultRenderResolution = {true, cameraName, resolutionMode, w, h};
}

}  // namespace zemsdk_vq_infra
