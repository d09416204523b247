#pragma once

#include <optional>
#include <string>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/platform/replacement.h"

namespace zemsdk_vq_infra {

/// The file that an export creates or replaces. If the export fails, `Undo` restores the old content.
///
/// - The library's own writers fill a temporary file in the same folder. `Commit` replaces the old file with
///   it, so the old file survives even a crash.
/// - A host's writer writes directly to the file. The old content is kept in another file until `Commit`. The
///   library's writers do the same if they can't create files in the folder.
/// - If the file is a pipe or a device, the library's writers fill a temporary file, because they also change
///   data that they have already written. `Commit` copies the content to the pipe or device.
/// - If the path is a symbolic link, the link is kept, and the file to which it leads is replaced.
class KZemExportTarget {
public:
    enum EWriter { eNativeWriter, eForeignWriter, eHostsWriter };

    KZemExportTarget(const char* name, EWriter writer);

    /// Prepares the file for writing. Returns false if it is a folder or write-protected, or if its old
    /// content can't be kept until `Commit`.
    bool Begin();
    /// Returns the path that the writer has to use. Call `Begin` first.
    const char* GetNameToWrite() const { return mNameToWrite.c_str(); }

    /// Completes the export after the writer has closed its file. Returns false if this fails, or if one of
    /// the library's writers has written nothing.
    bool Commit();
    /// Restores the old content, unless `Commit` has succeeded. If the old content can't be restored, returns
    /// false, and `GetNameOfKept` returns the path of the file that contains it.
    bool Undo() { return !mReplacement || mReplacement->Undo(); }
    const char* GetNameOfKept() const { return mReplacement ? mReplacement->GetNameOfKept().c_str() : ""; }

private:
    bool BeginForStream(const std::string& name);

    std::string mNameToWrite;
    EWriter mWriter;
    /// The path of the pipe or device, or an empty string for regular files.
    std::string mStream;
    /// The open pipe or device. It is opened before the export. Otherwise a program that reads from the pipe
    /// would wait forever if the export fails.
    KFile mOpenStream;
    /// Keeps the old content. Empty if a host's writer writes to a pipe or a device, which have no old
    /// content.
    std::optional<platform::FileReplacement> mReplacement;
};

}  // namespace zemsdk_vq_infra
