#include "zemfilesdk/zemioplugins/scene_file.h"

#include <utility>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {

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
    const bool isStored = platform::CloseFile(std::exchange(file, nullptr)) && !hasFailed;
    if (!isStored) writer.GetError().SetLastErrorID(KZemWriter::eOutOfDiskSpace);
    return isStored;
}

}  // namespace zemsdk_vq_infra
