#include "zemfilesdk/io/writer.h"

#include <cstring>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/fileio/engine_hooks.h"
#include "zemfilesdk/io/io_plugin_registry.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

namespace {

const char* const kErrorTexts[KZemWriter::eErrorCount] = {
    "File is corrupted",         "File not opened",        "File not created",
    "Out of disk space",         "Stream options not set", "Invalid Document Handle",
    "Unsupported Document Type", "Unidentified error",     "Out of memory resources for embedding textures",
};

/// Provides the file engine with a function that checks whether a writer belongs to a plug-in. The engine
/// marks the files of such writers.
[[maybe_unused]] const bool kEngineIsHooked = [] {
    gZemEngineHooks.mIsGenuine = [](KZemWriter& writer) { return writer.IsGenuine(); };
    return true;
}();

}  // namespace

KZemWriter::KZemWriter(KZemSdkManager& manager, int pluginID)
    : mManager(manager), mError(kErrorTexts, eErrorCount), mPluginID(pluginID)
{
}

KZemWriter::~KZemWriter() = default;

KZemNode* KZemWriter::FindRootNode(KZemScene& scene)
{
    for (KZemNode* node = scene.GetRootNode(); node && node->GetChildCount() == 1;) {
        node = node->GetChild(0);
        if (node && node->GetSelected()) return node;
    }
    return nullptr;
}

bool KZemWriter::CheckSpaceInNodeNameRecursive(KZemNode* node, KString& message)
{
    if (!node) return true;
    bool isFree = !std::strpbrk(node->GetName(), " \t\n");
    if (!isFree) message += KString("\n    ") + node->GetName();
    for (int i = 0, count = node->GetChildCount(); i < count; ++i) {
        if (!CheckSpaceInNodeNameRecursive(node->GetChild(i), message)) isFree = false;
    }
    return isFree;
}

void KZemWriter::PluginWriteParameters(KZemObject&) {}

bool KZemWriter::IsGenuine() const
{
    return mManager.GetIOPluginRegistry()->WriterIsGenuine(mPluginID);
}

bool KZemWriter::SetFileExportVersion(KString version)
{
    mFileVersion = version;
    return true;
}

}  // namespace zemsdk_vq_infra
