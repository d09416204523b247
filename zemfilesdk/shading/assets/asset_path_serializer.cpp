#include "zemfilesdk/shading/assets/asset_path_serializer.h"

#include <algorithm>
#include <string>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

using namespace quillmar::platform::assets;

KZem7AssetPathSerializer::~KZem7AssetPathSerializer() = default;

void KZem7AssetPathSerializer::serializePath(const IString& path, IString& stored)
{
    const UTF8String given = path;
    stored.set(given);
    // The properties of objects contain absolute paths as "file:" URIs.
    const UTF8String file = zemURI(given.value()).ConvertToFileName().Buffer();
    if (!GetIsRelativePath(file.value())) {
        const UTF8String root = mPlatform.rootFolder();
        if (file.substr(0, root.length()) != root) return;
    }
    UTF8String resolved;
    if (!mPlatform.pathResolver()->resolve(given, resolved)) return;

    IPathResolver& resolver = *mPlatform.pathResolver();
    for (int i = 0; i < resolver.pathCount(); ++i) {
        UTF8String folder;
        if (!resolver.searchPath(i, folder)) continue;
        std::string relative = KZemGetRelativeFilePath(folder.concat("/").value(), resolved.value()).Buffer();
        if (!GetIsRelativePath(relative.c_str())) continue;
        std::replace(relative.begin(), relative.end(), '\\', '/');
        stored.set(relative.c_str());
        // If the length hasn't changed, `given` was probably relative to this folder already, so keep it.
        // Otherwise, continue: an absolute path becomes relative to the last search folder.
        if (stored.length() == given.length()) return;
    }
}

}  // namespace zemsdk_vq_infra
