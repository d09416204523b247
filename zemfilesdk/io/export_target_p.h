#pragma once

#include <filesystem>
#include <string>

namespace zemsdk_vq_infra {

/// The file that an export replaces. Until `Commit` has succeeded, what it held can be had back.
///
/// A native file is written under a temporary name and renamed, so that the old one outlives even the end of
/// the process. Other formats name their side files after the target and are written in place, as is a file
/// that can't be replaced by renaming; the old content is then kept aside. A link stays a link.
class KZemExportTarget {
public:
    KZemExportTarget(const char* name, bool isNative);
    KZemExportTarget(const KZemExportTarget&) = delete;
    KZemExportTarget& operator=(const KZemExportTarget&) = delete;
    ~KZemExportTarget() { Undo(); }

    /// False when the file is protected, or can't be written without risking what it holds.
    bool Begin();
    /// For the writer, after `Begin`.
    const char* GetNameToWrite() const { return (mTemporary.empty() ? mGivenName : mTemporary).c_str(); }

    /// Makes what the writer has written and closed the file for good. False also when it never came to the
    /// temporary file.
    bool Commit();
    /// Leaves the file as it was before `Begin`, unless it is committed. False when the old content couldn't
    /// be put back: it then stays under `GetNameOfKept`.
    bool Undo();
    const char* GetNameOfKept() const { return mKept.c_str(); }

private:
    bool BeginInPlace();
    bool IsTemporaryUntouched() const;
    bool RenameTemporary();
    bool PutBack();

    std::string mGivenName;
    bool mUsesTemporary;
    /// The name that the file ends up with, and the file itself at the end of all links.
    std::filesystem::path mName;
    std::filesystem::path mFile;
    bool mExisted = false;

    /// Made empty by `Begin`, with the rights of the old file, for the writer to fill.
    std::string mTemporary;
    std::filesystem::file_time_type mPlaceholderTime;
    /// The file itself may have been changed.
    bool mIsInPlace = false;
    /// A copy of the old file or, when there was no room for one, the old file under another name.
    std::filesystem::path mKept;
    bool mKeptIsCopy = false;
};

}  // namespace zemsdk_vq_infra
