#include "zemfilesdk/io/reader.h"

#include <algorithm>
#include <string_view>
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

/// What the copy of a stream without a name is called. Formats may show it.
constexpr const char* kNameOfNameless = "Zem";

/// Where the stream says that its start is.
int64_t Rewind(KChainedFile& stream)
{
    stream.ClearError();
    stream.Seek(kSeekBegin, 0);
    return stream.GetPosition();
}

/// Hands the rest of the stream to `take`, piece by piece. False when either fails.
template <class Take>
bool ReadStream(KChainedFile& stream, Take take)
{
    std::vector<char> chunk(kCopyChunkSize);
    while (const uint64_t count = stream.Read(chunk.data(), chunk.size())) {
        if (!take(chunk.data(), count)) return false;
    }
    return stream.GetError() == 0;
}

/// Whether the file of that name holds the bytes of the stream, and no others.
bool IsFileOf(KChainedFile& stream, const KString& name)
{
    KFile file;
    if (!platform::IsRegularFile(name.Buffer()) || !file.Open(name, "rb")) return false;
    std::vector<char> bytes(kCopyChunkSize);
    const auto isSame = [&](const char* chunk, uint64_t count) {
        return file.Read(bytes.data(), count) == count && std::equal(chunk, chunk + count, bytes.data());
    };
    return ReadStream(stream, isSame) && file.Read(bytes.data(), 1) == 0;
}

/// False unless all of the stream has arrived in the file.
bool CopyStream(KChainedFile& stream, const char* fileName)
{
    KFile copy;
    if (!copy.Open(fileName, "wb")) return false;
    const auto write = [&copy](const char* chunk, uint64_t count) {
        return copy.Write(chunk, count) == count;
    };
    return ReadStream(stream, write) && copy.Close();
}

/// Makes an empty file for the owner's eyes only, called as the stream if its name will do.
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
    // What the host's throws is a failure here.
    KChainedFile source;
    source.Open(stream);
    KString name = source.GetFullFileName();
    const int64_t start = Rewind(source);
    if (!IsFileOf(source, name)) {
        // One that can't go back would lose what has been compared.
        if (Rewind(source) != start) return false;
        // Nobody else can lay anything beside it.
        const std::string folder = platform::MakeTemporaryFolder("", "kzemreader");
        if (folder.empty()) return false;
        mTemporaryFolders.push_back(folder);
        name = MakeFileIn(folder, name).c_str();
        if (name.IsEmpty() || !CopyStream(source, name)) return false;
    }
    return FileOpen(name.Buffer());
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
