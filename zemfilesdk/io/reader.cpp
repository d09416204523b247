#include "zemfilesdk/io/reader.h"

#include <string_view>
#include <unordered_map>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/file.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_plugin_registry.h"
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

/// False unless all of the stream has arrived in the file.
bool CopyStream(KFile& stream, const char* fileName)
{
    KFile copy;
    if (!copy.Open(fileName, "wb")) return false;
    stream.ClearError();
    stream.Seek(kSeekBegin, 0);
    std::vector<char> chunk(kCopyChunkSize);
    while (const uint64_t count = stream.Read(chunk.data(), chunk.size())) {
        if (copy.Write(chunk.data(), count) != count) return false;
    }
    return copy.Close() && stream.GetError() == 0;
}

}  // namespace

KZemReader::KZemReader(KZemSdkManager& manager, int pluginID)
    : mManager(manager), mError(kErrorTexts, eErrorCount), mPluginID(pluginID)
{
}

KZemReader::~KZemReader()
{
    for (const KString& name : mTemporaryFiles) KFile::Remove(name);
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
    KString name = stream->GetFullFileName();
    if (!FileExist(name)) {
        // Made for its owner's eyes only, and under a name that nobody can have taken first.
        name = GetTempNameInDir(nullptr, "kzemreader");
        if (name.IsEmpty()) return false;
        mTemporaryFiles.push_back(name);
        if (!CopyStream(*stream, name)) return false;
    }
    return FileOpen(name.Buffer());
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
