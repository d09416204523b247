#include "zemfilesdk/zemioplugins/scene_file.h"

#include <utility>

#include "zemfilesdk/attributes/shape.h"
#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/geometry/geometry.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_p.h"

namespace zemsdk_vq_infra {

KZemSceneContent::KZemSceneContent(KZemWriter& writer, const KZemScene& scene)
{
    for (KZemNodeWalk walk(scene.GetRootNode()); const KZemNode* node = walk.Next();) {
        const KZemGeometry* geometry = node->GetGeometry();
        if (!geometry) continue;
        Hold(writer, *geometry);
        for (int i = 0; i < geometry->GetShapeCount(); ++i) Hold(writer, *geometry->GetShape(i));
    }
}

void KZemSceneContent::Hold(KZemWriter& writer, const KZemObject& object)
{
    if (object.ContentIsLoaded() || mHolds.emplace_back(object).IsThere()) return;
    mIsThere = false;
    writer.GetError().SetLastError(KZemWriter::eUnidentifiedError,
                                   KString("Unable to load the content of ") + object.GetName());
}

FILE* KZemOpenSceneFile(KZemReader& reader, const char* name)
{
    FILE* file = name ? platform::OpenFile(name, "rt") : nullptr;
    if (!file) reader.GetError().SetLastErrorID(KZemReader::eFileNotOpened);
    return file;
}

FILE* KZemCreateSceneFile(KZemWriter& writer, const char* name)
{
    FILE* file = nullptr;
    if (name && *name) {
        KEnsureDirectoryExistance(name);
        file = platform::OpenFile(name, "wt");
    }
    if (!file) writer.GetError().SetLastErrorID(KZemWriter::eFileNotOpened);
    return file;
}

bool KZemCloseSceneFile(KZemWriter& writer, FILE*& file)
{
    if (!file) return true;
    const bool hasFailed = std::ferror(file) != 0;
    const bool isStored = std::fclose(std::exchange(file, nullptr)) == 0 && !hasFailed;
    if (!isStored) writer.GetError().SetLastErrorID(KZemWriter::eOutOfDiskSpace);
    return isStored;
}

}  // namespace zemsdk_vq_infra
