#include "zemfilesdk/zemioplugins/native/take_files_p.h"

#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra::native {

bool KTakeFiles::Open(KZem& scene, const KString& name, KZem& takeFile)
{
    KString path;
    takeFile.Zem7Support(true);
    // Readers search for the animated objects by name. This flag affects the search, so copy it from the
    // scene file.
    takeFile.SetIsBeforeVersion6(scene.IsBeforeVersion6());
    if (scene.GetSourceFile().IsEmpty()) {
        takeFile.GetError().SetLastError(KZem::eFileNotOpened, "Can't look for the take file " + name +
                                                                   ": the scene wasn't read from a file");
        return false;
    }
    // A scene from a stranger could contain any path. Don't open files outside the folder of the scene.
    if (!KZemMakeSafePath(scene.GetFullPath(""), name, path)) return false;
    if (ReserveRead(path.Buffer())) return takeFile.ProjectOpenReadOnly(path);
    takeFile.GetError().SetLastError(KZem::eFileNotOpened, "Too many takes refer to the file " + path);
    return false;
}

bool KTakeFiles::ReserveRead(const char* path)
{
    platform::FileStatus status;
    if (!platform::GetStatus(path, status)) return true;
    if (mKnown.insert(path).second) {
        mRereadableBytes += status.size;
        return true;
    }
    if (status.size > mRereadableBytes) return false;
    mRereadableBytes -= status.size;
    return true;
}

}  // namespace zemsdk_vq_infra::native
