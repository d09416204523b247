#pragma once

#include <string>
#include <string_view>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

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
class ZEMSDK_API FileReplacement {
public:
    /// The new content is written beside `besideName`, whose folder counts, or else beside the file itself. A
    /// new file gets `newMode` without the bits of the process's mask.
    explicit FileReplacement(const std::string& name, const std::string& besideName = std::string(),
                             unsigned newMode = 0666);
    FileReplacement(const FileReplacement&) = delete;
    FileReplacement& operator=(const FileReplacement&) = delete;
    ~FileReplacement() { Undo(); }

    /// False for a protected file and for what is none, or when the old content would be at risk. Whoever
    /// writes may still make a folder that is missing.
    bool Begin();
    /// The same for whoever can write only under the file's own name.
    bool BeginInPlace();

    bool IsInPlace() const { return mTemporary.empty(); }
    /// The native name of the file to fill, after either of these; it ends in ".tmp" unless it is the file's
    /// own.
    const std::string& GetNameToWrite() const { return mTemporary.empty() ? mFile : mTemporary; }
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
    const std::string& GetNameOfKept() const { return mKept; }

private:
    bool Examine();
    bool MakeTemporary();
    void ReleaseTemporary();
    bool KeepOld();
    bool MoveTemporary();
    bool PutBack();

    std::string mFile;
    std::string mBeside;
    unsigned mNewMode;
    bool mExisted = false;
    bool mMustBeNew = false;

    std::string mTemporary;
    /// Holds it locked, so that nobody takes it for abandoned.
    int mLock = -1;
    /// The file itself may have been changed.
    bool mIsInPlace = false;
    /// A copy of the old file or, when there was no room for one, the old file under another name.
    std::string mKept;
    bool mKeptIsCopy = false;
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
