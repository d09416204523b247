// Embeds media in scene files, extracts them, and finds the folders for extracted files.

#include <algorithm>
#include <climits>
#include <string>
#include <vector>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/fileio/engine_hooks.h"
#include "zemfilesdk/fileio/engine_p.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/paths.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kCopyChunk = 512 * 1024;
/// The size in bytes of the header of a raw value: its type code and the length of its data.
constexpr int kRawHeadSize = 5;

bool EnsureFolder(const char* path)
{
    return KDirectoryExist(path) || KDir().Create(path);
}

/// Whether `path` is a folder or doesn't exist. Returns false for a symbolic link, even if it leads to a
/// folder.
bool IsFolderOrMissing(const char* path)
{
    const platform::EntryType type = platform::GetEntryType(path);
    return type == platform::EntryType::Missing || type == platform::EntryType::Folder;
}

/// Creates the folder `path`, which is named after the scene, unless it already exists. Returns false if
/// `path` is a symbolic link. Somebody could deliver a scene together with such a link, so that the scene's
/// media are written to another folder of the user.
bool EnsureRealFolder(const char* path)
{
    return IsFolderOrMissing(path) && EnsureFolder(path);
}

bool OpenSource(KFile& file, const char* name)
{
    return platform::IsRegularFile(name) && file.Open(name, "rb");
}

/// Returns the path of `file` relative to the media folder `folder`. If `file` isn't an absolute path in this
/// folder, returns only the name of the file.
KString GetNameInFolder(const KString& folder, const KString& file)
{
    const KString way =
        GetIsRelativePath(file) ? KString() : zemsdk_vq_infra::GetRelativeFilePath(folder, file);
    const bool isInside = !way.IsEmpty() && GetIsRelativePath(way) &&
                          platform::NativePath(way.Buffer()) == KZemMakeSafeName(way).Buffer();
    return isInside ? way : ExtractFileName(file);
}

/// Returns a folder for the extracted media of the scene, and creates it if necessary. It is in the folder
/// that was added to `manager` under the name `project`. Returns an empty string if no folder has this name,
/// or if the folder can't be used.
KString GetManagedFolder(const KZemEnginePrivate& engine, const KZemXRefManager& manager, const char* project)
{
    const KString url = gZemEngineHooks.GetXRefProjectUrl(manager, project);
    // The scene stores this path, so it must stay valid if the host changes the current folder.
    KString folder = url.IsEmpty() ? url : KFullPath(url);
    if (folder.IsEmpty() || !EnsureFolder(folder)) return KString();
    KAppendPathSeparator(folder);
    if (engine.mProjectName.IsEmpty()) return folder;

    // Scenes from different folders can have the same name. So the name of the subfolder is a checksum of the
    // scene's path.
    folder += KZemGetNameChecksum(engine.mProjectName).c_str();
    if (!EnsureRealFolder(folder)) return KString();
    folder += "/";
    folder += ChangeFileExtension(engine.mFileName, kZemMediaExtension);
    if (!EnsureRealFolder(folder)) return KString();
    return KAppendPathSeparator(folder);
}

}  // namespace

void KZemEmbeddedNames::Clear()
{
    mPaths.clear();
    mTakenPaths.clear();
}

void KZemEmbeddedNames::Add(const char* name, const char* path)
{
    mPaths[name] = path;
    if (*path) mTakenPaths.insert(path);
}

const char* KZemEmbeddedNames::FindPath(const char* name) const
{
    auto found = mPaths.find(name);
    if (found == mPaths.end()) {
        // Look for a name that differs from `name` only in case. `Order` sorts such names next to each other,
        // and uppercase letters first, so the search starts with the name in uppercase.
        found = mPaths.lower_bound(KString(name).Upper().Buffer());
        if (found == mPaths.end() || KCompareNoCase(found->first.c_str(), name) != 0) return nullptr;
    }
    return found->second.empty() ? nullptr : found->second.c_str();
}

/// Returns the folder for media that can't be extracted next to the project. Creates it when it is first
/// needed.
const KString& KZemEnginePrivate::GetTemporaryFolder()
{
    if (mTemporaryFolder.IsEmpty()) mTemporaryFolder = KZemOpenTemporaryMedia(mProjectName);
    return mTemporaryFolder;
}

KString KZem::GetTemporaryMediaFolder()
{
    return mPrivate->GetTemporaryFolder();
}

KString KZem::GetSourceFile() const
{
    return mPrivate->mSourceFile;
}

bool KZem::FieldReadEmbeddedFile(KString& fileName, KString& relativeFileName, const char* mediaFolder,
                                 bool* created)
{
    KZemEnginePrivate& engine = *mPrivate;
    engine.mHaveLoadedEmbeddedFile = true;
    if (created) *created = false;
    int size = 0;
    const void* content = FieldReadR(&size);

    KString path;
    const char* known = engine.mEmbeddedNames.FindPath(fileName);
    if (known && (!content || engine.mEmbeddedNames.Has(fileName))) {
        path = known;
    } else if (!content) {
        if (!engine.mEmbeddedNames.IsTaken(fileName) || !platform::IsRegularFile(fileName.Buffer()))
            return false;
        path = fileName;
    }

    if (path.IsEmpty()) {
        // If the media folder can't be created, the temporary folder is used instead. This isn't an error, so
        // the previous error is restored.
        const KError error = engine.mError;
        KString folder = mediaFolder;
        if (!folder.IsEmpty()) {
            KAppendPathSeparator(folder);
            EnsureFolder(folder);
        } else {
            folder = engine.mProjectName.IsEmpty() ? engine.GetTemporaryFolder() : GetMediaDirectory(true);
        }
        engine.mError = error;

        const KString name = GetNameInFolder(folder, fileName);
        const auto file = KZemFileContent::FromBytes({static_cast<const char*>(content), size_t(size)});
        const auto extract = [&](const KString& target) {
            KZemUnpackedFiles::KUnpackedFile copy;
            if (target.IsEmpty() || !engine.mUnpackedFiles.Put(target, name, file, copy, engine.mSourceFile))
                return false;
            path = copy.mPath;
            engine.mEmbeddedNames.Add(fileName, path);
            if (created) *created = copy.mIsNew;
            return true;
        };
        if (!extract(folder)) extract(engine.GetTemporaryFolder());
    }
    for (const KString& name : {fileName, relativeFileName}) {
        if (!path.IsEmpty() || name.IsEmpty()) continue;
        // A project in memory has no folder, so a relative name can't lead to a file.
        const KString fullPath = GetFullFilePath(name);
        const bool canExist = !engine.mProjectName.IsEmpty() || !GetIsRelativePath(fullPath);
        if (canExist && platform::IsRegularFile(fullPath.Buffer())) path = fullPath;
    }
    if (path.IsEmpty()) {
        // Report the error, although the scene file still contains the media file. If the host saves the
        // scene to a new file, the media file is missing there, and the user has to know this.
        if (content && GetLastErrorID() == eNoError)
            engine.Fail(eOutOfDiskSpace, KString("Unable to extract ") + fileName);
        return false;
    }
    fileName = path;
    relativeFileName = GetRelativeFilePath(path);
    return true;
}

int64_t KZem::GetRoomLeft() const
{
    const int64_t room =
        mPrivate->mBinary ? gZemSizeLimits.binaryFile - mPrivate->mWindow.GetPosition() : INT64_MAX;
    return std::min(room, mPrivate->mRoomForMedia);
}

void KZem::SetRoomForMedia(int64_t bytes)
{
    mPrivate->mRoomForMedia = std::max<int64_t>(bytes, 0);
}

bool KZem::FieldWriteEmbeddedFile(const KString& fileName, const KString& relativeFileName)
{
    KZemEnginePrivate& engine = *mPrivate;
    if (!engine.mBinary || !engine.CanWrite()) return false;
    KFile file;
    if (!OpenSource(file, fileName) && !OpenSource(file, relativeFileName)) return false;
    if (engine.mEmbeddedNames.Has(fileName)) return true;

    file.Seek(kSeekEnd, 0);
    const int64_t size = file.GetPosition();
    file.SetPosition(0);
    // Don't embed a file if this leaves too little space for the scene itself.
    const int64_t room = GetRoomLeft() - kRawHeadSize;
    if (size < 0 || size > room || !engine.CheckFieldOpened()) return false;
    engine.mEmbeddedNames.Add(fileName);
    SetRoomForMedia(room - size);

    engine.Write("R", 1);
    engine.WriteUInt32(uint32_t(size));
    std::vector<char> chunk(size_t(std::min<int64_t>(size, kCopyChunk)));
    int64_t missing = 0;
    for (int64_t left = size; left > 0;) {
        const auto count = uint64_t(std::min<int64_t>(left, kCopyChunk));
        const uint64_t arrived = missing ? 0 : file.Read(chunk.data(), count);
        // The length of the file is already written. If the file has become shorter since then, write zeros
        // for the missing bytes.
        std::fill(chunk.begin() + int64_t(arrived), chunk.end(), '\0');
        missing += int64_t(count - arrived);
        engine.Write(chunk.data(), count);
        left -= int64_t(count);
    }
    engine.AddValue(uint64_t(size) + kRawHeadSize);
    engine.CheckWritten();
    return !missing && engine.mError.GetLastErrorID() == eNoError;
}

KString KZemEnginePrivate::GetDirectory(bool create, const char* extension)
{
    if (mProjectName.IsEmpty()) return KString();
    KString folder = ChangeFileExtension(mProjectName, extension);
    KAppendPathSeparator(folder);
    if (KDirectoryExist(folder)) return folder;
    if (!create) return KString();
    if (!KDir().Create(folder)) {
        Fail(KZem::eDirectoryNotCreated, KString("Unable to create directory ") + folder);
    }
    return folder;
}

KString KZem::GetMediaDirectory(bool create)
{
    KZemEnginePrivate& engine = *mPrivate;
    if (create && engine.mMediaDirectory.IsEmpty()) {
        KString folder;
        if (!engine.mXRefManager || !ProjectCreateEmbeddedFolder(*engine.mXRefManager, folder)) {
            // A project in memory has no folder next to it, and a media folder that is a symbolic link could
            // lead anywhere. Use the temporary folder in both cases.
            const KString beside = ChangeFileExtension(engine.mProjectName, kZemMediaExtension);
            engine.mMediaDirectory = engine.mProjectName.IsEmpty() || KZemLeadsThroughLink(beside)
                                         ? engine.GetTemporaryFolder()
                                         : engine.GetDirectory(true, kZemMediaExtension);
        }
    }
    return engine.mMediaDirectory;
}

bool KZem::ProjectCreateEmbeddedFolder(const KZemXRefManager& manager, KString& folder)
{
    KZemEnginePrivate& engine = *mPrivate;
    KString& media = engine.mMediaDirectory;
    if (media.IsEmpty()) media = GetManagedFolder(engine, manager, "EmbeddedFileProject");
    if (media.IsEmpty() && !engine.mProjectName.IsEmpty()) {
        const KString beside = ChangeFileExtension(engine.mProjectName, kZemMediaExtension);
        if (EnsureRealFolder(beside)) media = beside + "/";
    }
    if (media.IsEmpty()) media = GetManagedFolder(engine, manager, "TemporaryFileProject");
    if (media.IsEmpty()) media = engine.GetTemporaryFolder();
    if (media.IsEmpty()) return false;
    folder = media;
    return true;
}

KString KZem::GetDataDirectory(bool create)
{
    return mPrivate->GetDirectory(create, kZemDataExtension);
}

KString KZem::GetContainerTemplateDirectory(const char* templateId, bool create)
{
    const KString media = GetMediaDirectory(create);
    if (media.IsEmpty()) return KString();

    std::string name = std::string("templates.") + (templateId ? templateId : "");
    name.erase(name.rfind('.'));
    std::replace(name.begin(), name.end(), '.', '/');
    KString path;
    if (!KZemMakeSafePath(media, name.c_str(), path)) return KString();
    KEnsureDirectoryExistance(path + "/");
    return path;
}

char* KZem::GetFullPath(const char* relative)
{
    mPrivate->mPathResult = MakeFullPath(mPrivate->mProjectDirectory, relative);
    return mPrivate->mPathResult.Buffer();
}

char* KZem::GetFullFilePath(const char* relative)
{
    return GetFullPath(relative);
}

char* KZem::GetRelativePath(const char* path)
{
    const KString& folder = mPrivate->mProjectDirectory;
    // The folder needs a separator at its end. Otherwise it would be treated as a file, and the result would
    // be relative to its parent folder.
    mPrivate->mPathResult =
        zemsdk_vq_infra::GetRelativePath((folder.IsEmpty() ? KString(".") : folder) + "/", path);
    return mPrivate->mPathResult.Buffer();
}

char* KZem::GetRelativeFilePath(const char* path)
{
    const KString& folder = mPrivate->mProjectDirectory;
    mPrivate->mPathResult =
        zemsdk_vq_infra::GetRelativeFilePath((folder.IsEmpty() ? KString(".") : folder) + "/", path);
    return mPrivate->mPathResult.Buffer();
}

}  // namespace zemsdk_vq_infra
