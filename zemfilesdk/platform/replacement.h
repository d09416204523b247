#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// What a medium, a file that came along in a scene, has from that.
struct SceneOfMedium {
    /// Above the medium. Below it no link is followed, whoever lays one there meanwhile, and folders that are
    /// missing are made. The empty name is the current folder.
    std::string folder;
    /// Who can't read this file can't read the medium either. Empty for a scene that has none.
    std::string file;
};

/// A new content on its way to a file: the one door for all that the library stores under names that users
/// know. `ReplaceFile` and `ReplaceFileBy` go through it.
///
/// The content is written under a name that nobody had and takes the file's place when all of it is on the
/// disk, so that a whole version stands there at any moment. Where that can't be, in a folder that takes no
/// new files or a shared one whose files only their owners replace, it is written in place, and the old
/// content comes back unless `Commit` succeeds.
///
/// The file keeps its rights, and nothing else in the folder is touched. A link is replaced itself: for what
/// it leads to, give the name that `FollowLink` answers. What answers false leaves the reason in `errno`.
///
/// Others may be able to write to the folder too. It is held open, so that nobody can lead the content
/// elsewhere by exchanging the folder, or what is being written, for a link. That holds for all who open the
/// file to fill by `OpenFile`, as the file classes do, or by `CopyContent`.
class ZEMSDK_API FileReplacement {
public:
    /// The new content is written beside `besideName`, whose folder counts, or else beside the file itself. A
    /// new file gets `newMode` without the bits of the process's mask.
    explicit FileReplacement(const std::string& name, const std::string& besideName = std::string(),
                             unsigned newMode = 0666);
    FileReplacement(const std::string& name, const SceneOfMedium& scene);
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement();

    /// False for a protected file and for what is none, for a link that a stranger has laid into a folder
    /// that all share, or when the old content would be at risk. Whoever writes may still make a folder that
    /// is missing.
    bool Begin();
    /// The same for whoever can write only under the file's own name.
    bool BeginInPlace();

    bool IsInPlace() const;
    /// The native name of the file to fill, after either of these; it ends in ".tmp" unless it is the file's
    /// own.
    const std::string& GetNameToWrite() const;
    /// Fills and closes it.
    bool Write(std::string_view content);

    enum EWait { eWaitForDisk, eDontWait };
    /// Makes what was written and closed the file for good. Only what can be made anew at any time needn't
    /// wait until the disk holds it.
    bool Commit(EWait wait = eWaitForDisk);
    /// The same for a file that mustn't take the place of another: false when somebody has made one
    /// meanwhile.
    bool CommitNew(EWait wait = eWaitForDisk);
    /// Leaves the file as it was before, unless it is committed. False when the old content couldn't be put
    /// back: it then stays under `GetNameOfKept`.
    bool Undo();
    const std::string& GetNameOfKept() const;

private:
    struct State;
    std::unique_ptr<State> mState;
};

/// For a file that can't be made anew any more: waits until the disk holds it, when this process committed it
/// without.
ZEMSDK_API void WaitForDisk(const std::string& name);

/// Removes what processes that ended while they were writing have left in the folder of that file, and
/// nothing else: such files carry a mark of this library, and nobody holds them any longer.
ZEMSDK_API void RemoveAbandoned(const std::string& besideName);

/// Lets two files or folders change names, in one step where the system can.
ZEMSDK_API bool ExchangeNames(const std::string& first, const std::string& second);

}  // namespace zemsdk_vq_infra::platform
