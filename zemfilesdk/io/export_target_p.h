#pragma once

#include <optional>
#include <string>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/platform/replacement.h"

namespace zemsdk_vq_infra {

/// The file that an export replaces. Until `Commit` has succeeded, what it held can be had back.
///
/// The library's own writers fill a file of another name in the same folder, which then takes the place, so
/// that the old one outlives even the end of the process. A host's writer gets the name that the host gave;
/// the old content is then kept aside. A link stays a link. A pipe or a device gets all of a file that is
/// complete, since writers go back in theirs.
class KZemExportTarget {
public:
    enum EWriter { eNativeWriter, eForeignWriter, eHostsWriter };

    KZemExportTarget(const char* name, EWriter writer);

    /// False when the file is protected, or can't be written without risking what it holds.
    bool Begin();
    /// For the writer, after `Begin`.
    const char* GetNameToWrite() const { return mNameToWrite.c_str(); }

    /// Makes what the writer has written and closed the file for good. False also when none of it came to the
    /// file.
    bool Commit();
    /// Leaves the file as it was before `Begin`, unless it is committed. False when the old content couldn't
    /// be put back: it then stays under `GetNameOfKept`.
    bool Undo() { return !mReplacement || mReplacement->Undo(); }
    const char* GetNameOfKept() const { return mReplacement ? mReplacement->GetNameOfKept().c_str() : ""; }

private:
    bool BeginForStream(const std::string& name);

    std::string mNameToWrite;
    EWriter mWriter;
    /// The pipe or device that gets what was written.
    std::string mStream;
    /// Open from the beginning, so that whoever reads there sees the end of a failed write too.
    KFile mOpenStream;
    /// None for a host's writer to one of these, which hold nothing to keep.
    std::optional<platform::FileReplacement> mReplacement;
};

}  // namespace zemsdk_vq_infra
