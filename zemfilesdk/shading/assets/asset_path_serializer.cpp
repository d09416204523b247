#include "zemfilesdk/shading/assets/asset_path_serializer.h"

#include <algorithm>
#include <string>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"
#include "zemfilesdk/property/value_types.h"

namespace zemsdk_vq_infra {

using namespace quillmar::platform::assets;

KZem7AssetPathSerializer::~KZem7AssetPathSerializer() = default;

void KZem7AssetPathSerializer::serializePath(const IString& path, IString& stored)
{
    const UTF8String given = path;
    stored.set(given);
    // An absolute path can be a "file:" URI, because the properties of objects store it in this form. Convert
    // it to a plain path.
    const UTF8String file = zemURI(given.value()).ConvertToFileName().Buffer();
    if (!GetIsRelativePath(file.value())) {
        const auto getKey = [](const UTF8String& name) {
            return platform::GetNameKey(platform::NativePath(name.value()));
        };
        if (getKey(file).rfind(getKey(mPlatform.rootFolder()), 0) != 0) return;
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
        // If `stored` is as long as `given`, the path was probably relative to this folder already, so it is
        // final. Otherwise, continue with the next folder. An absolute path therefore becomes relative to the
        // last search folder.
        if (stored.length() == given.length()) return;
    }
}

}  // namespace zemsdk_vq_infra
