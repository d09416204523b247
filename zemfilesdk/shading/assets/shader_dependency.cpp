#include "zemfilesdk/shading/assets/shader_dependency.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

#include "zemfilesdk/base/directory.h"
#include "zemfilesdk/base/path.h"
#include "zemfilesdk/core/class_binding.h"
#include "zemfilesdk/core/collection.h"
#include "zemfilesdk/core/property_table.h"
#include "zemfilesdk/core/xref_manager.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/shading/assets/numbered_name_p.h"
#include "zemfilesdk/shading/binding/binding_table.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemProcessorShaderDependency);

namespace {

constexpr char kUrlSeparator[] = "|";
constexpr char kTemporaryPrefix[] = "zem.shader.temp.";
constexpr std::string_view kInclude = "#include";
constexpr size_t kMaxFileSize = 0x500000;
constexpr int kLastNumber = 9997;
constexpr uint32_t kBucketCount = 30;

/// Returns a hash of the path, by which `ListCopies` sorts the copies of included files. Hosts may have
/// stored lists in this order, so don't change the hash.
uint32_t GetBucket(const KString& path)
{
    uint32_t hash = 0;
    for (size_t i = 0; i < path.GetLen(); ++i) {
        hash = (hash + uint32_t(int32_t(static_cast<signed char>(path.Buffer()[i])))) * 1025;
        hash ^= hash >> 16;
    }
    hash *= 9;
    hash ^= hash >> 11;
    hash *= 32769;
    return hash % kBucketCount;
}

bool ReadText(const KString& path, std::string& text)
{
    const std::string name = path.Buffer();
    platform::FileStatus status;
    return platform::IsRegularFile(name) && platform::GetStatus(name, status) &&
           status.size <= kMaxFileSize && platform::ReadFile(name, text);
}

}  // namespace

struct KZemProcessorShaderDependency::Private {
    struct KCopy {
        KString mSource;
        KString mPath;
    };

    /// The copies for the current binding table, in the order in which they were created.
    std::vector<KCopy> mCopies;
    std::unordered_map<std::string, KString> mPaths;
    /// The folders of the files that are being processed. Included files are searched for in these folders.
    KZemXRefManager mReferences;

    // Files and folders that this object has created, and can delete when it is destroyed. Don't store their
    // paths in properties: a scene file could then make the processor delete any folder of the user.

    std::unordered_set<std::string> mOwnFolders;
    std::vector<std::string> mOwnCopies;
    KString mTemporaryFolder;

    const KString* FindCopy(const KString& source) const
    {
        const auto found = mPaths.find(source.Buffer());
        return found == mPaths.end() ? nullptr : &found->second;
    }

    bool EnsureFolder(const KString& folder)
    {
        const KString path = KFullPath(folder);
        if (platform::IsFolder(path.Buffer())) return true;
        if (KEnsureDirectoryExistance(path) && platform::MakeFolder(path.Buffer())) {
            mOwnFolders.insert(path.Buffer());
        }
        return platform::IsFolder(path.Buffer());
    }

    /// Copies a file to the folder. Returns the path of the copy, or an empty string if the file can't be
    /// copied.
    KString Copy(const KString& source, const KString& folder)
    {
        // Only regular files: copying a device such as "/dev/zero" would fill the disk.
        if (!platform::IsRegularFile(source.Buffer())) return KString();
        const KString name = KZemMakeSafeName(ExtractFileName(source));
        const KString ownFolder = KFullPath(folder);
        for (int number = 0; number <= kLastNumber && !name.IsEmpty(); ++number) {
            const KString numbered = KZemNumberFileName(name, number);
            const KString path = folder + numbered;
            KString safePath;
            platform::FileStatus status;
            if (platform::GetStatus(path.Buffer(), status)) continue;
            // Skip names of broken symbolic links. Otherwise the copy would be written to the path to which
            // the link leads.
            if (!KZemMakeSafePath(folder, numbered, safePath)) continue;
            if (!mOwnFolders.count(ownFolder.Buffer())) mOwnCopies.push_back(KFullPath(path).Buffer());
            const auto write = [&](const std::string& target) { return KCopyFile(target.c_str(), source); };
            return platform::ReplaceFileBy(path.Buffer(), write) ? path : KString();
        }
        return KString();
    }

    void RemoveWhatWasMade()
    {
        for (const std::string& copy : mOwnCopies) platform::DeleteFile(copy);
        for (const std::string& folder : mOwnFolders) KDirectoryRemove(folder.c_str(), true);
        mOwnCopies.clear();
        mOwnFolders.clear();
    }

    /// Returns the paths of all copies, separated by `|`. The copies of the files in `urls` come first.
    KString ListCopies(const KZemProperty& urls) const
    {
        KString list;
        const auto add = [&](const KString& path) {
            if (!list.IsEmpty()) list += kUrlSeparator;
            list += path;
        };
        std::unordered_set<std::string> listed;
        for (int i = 0, count = KZemXRefManager::GetUrlCount(urls); i < count; ++i) {
            const KString* path = FindCopy(KZemXRefManager::GetUrl(urls, i));
            if (!path) continue;
            add(*path);
            listed.insert(path->Buffer());
        }
        std::vector<KCopy> others(mCopies.rbegin(), mCopies.rend());
        std::stable_sort(others.begin(), others.end(), [](const KCopy& a, const KCopy& b) {
            return GetBucket(a.mSource) < GetBucket(b.mSource);
        });
        for (const KCopy& copy : others) {
            if (!listed.count(copy.mPath.Buffer())) add(copy.mPath);
        }
        return list;
    }
};

KZemProcessorShaderDependency::KZemProcessorShaderDependency(KZemSdkManager& manager, const char* name)
    : KZemProcessor(manager, name), mPrivate(new Private)
{
}

KZemProcessorShaderDependency::~KZemProcessorShaderDependency() = default;

void KZemProcessorShaderDependency::Destruct(bool recursive, bool dependents)
{
    if (mCleanupOnDestroy.Get()) {
        mPrivate->RemoveWhatWasMade();
        mRootProcessPath.Set("");
    }
    KZemProcessor::Destruct(recursive, dependents);
}

bool KZemProcessorShaderDependency::ConstructProperties(bool forceSet)
{
    using Self = KZemProcessorShaderDependency;
    static const auto& table = *new KZemPropertyTable{
        {KZemMember<&Self::mRootProcessPath>, "RootProcessPath", DTString, ""},
        {KZemMember<&Self::mCleanupOnDestroy>, "CleanupOnDestroy", DTBool, true},
        {KZemMember<&Self::mAdditionalIncludePaths>, "AdditionalIncludePaths", DTString, ""},
    };
    KZemProcessor::ConstructProperties(forceSet);
    table.Construct(*this, forceSet);
    return true;
}

KZemObject* KZemProcessorShaderDependency::Clone(KZemObject* container, ECloneType type) const
{
    return KZemObjectBinding<KZemProcessorShaderDependency>::Clone(*this, container, type);
}

KZemProcessorShaderDependency&
KZemProcessorShaderDependency::operator=(const KZemProcessorShaderDependency& other)
{
    if (this == &other) return *this;
    KZemProcessor::operator=(other);
    CopyPropertiesFrom(other);
    // `other` deletes its temporary folder when it is destroyed, so this processor needs a different folder.
    const KString& temporary = other.mPrivate->mTemporaryFolder;
    if (!temporary.IsEmpty() && mRootProcessPath.Get() == temporary) mRootProcessPath.Set("");
    return *this;
}

bool KZemProcessorShaderDependency::internal_ProcessCollection(KZemCollection* collection)
{
    bool isGood = true;
    const int count = collection->GetSrcObjectCount(KZemObject::ClassId);
    for (int i = 0; i < count; ++i) {
        KZemObject* member = collection->GetSrcObject(KZemObject::ClassId, i);
        if (!member) break;
        isGood = internal_ProcessObject(member) && isGood;
    }
    return isGood;
}

/// Returns the folder for the copies, with a separator at its end, and creates it if necessary. Returns an
/// empty string if this fails.
KString KZemProcessorShaderDependency::GetFolder()
{
    KString folder = mRootProcessPath.Get();
    if (!folder.IsEmpty()) {
        KAppendPathSeparator(folder);
        return mPrivate->EnsureFolder(folder) ? folder : KString();
    }
    folder = platform::MakeTemporaryFolder("", kTemporaryPrefix).c_str();
    if (folder.IsEmpty()) return folder;
    mPrivate->mOwnFolders.insert(KFullPath(folder).Buffer());
    mPrivate->mTemporaryFolder = folder;
    mRootProcessPath.Set(folder);
    return folder;
}

bool KZemProcessorShaderDependency::internal_ProcessObject(KZemObject* object)
{
    KZemBindingTable* table = KZemCheckedCast<KZemBindingTable>(object);
    if (!table) return true;
    if (GetFolder().IsEmpty()) return false;
    mPrivate->mCopies.clear();
    mPrivate->mPaths.clear();
    mPrivate->mReferences.RemoveAllXRefProjects();

    KZemTypedProperty<zemURI>& urls = table->mDescAbsoluteURL;
    if (urls.Get().ConvertToFileName().IsEmpty()) return false;
    for (int i = 0, count = KZemXRefManager::GetUrlCount(urls); i < count; ++i) {
        if (!ProcessFile(KZemXRefManager::GetUrl(urls, i))) return false;
    }
    urls.Set(zemURI(mPrivate->ListCopies(urls)));
    return true;
}

/// Copies a file and all files that it includes, directly or indirectly. Each file is copied only once.
///
/// If "a" includes "b", and "b" includes "c", the file "c" is searched for in the folder of "a", and then in
/// the folder of "b".
bool KZemProcessorShaderDependency::ProcessFile(const KString& file)
{
    struct KLevel {
        KString mFile;
        KString mCopy;
        KZemDependencyList mDependencies;
        size_t mNext;
        bool mIsScanned;
        bool mIsGood;
    };
    std::vector<KLevel> levels;
    const KString folder = GetFolder();
    const auto enter = [&](const KString& path) {
        if (mPrivate->FindCopy(path)) return true;
        const KString copy = folder.IsEmpty() ? folder : mPrivate->Copy(path, folder);
        if (copy.IsEmpty()) return false;
        mPrivate->mCopies.push_back({path, copy});
        mPrivate->mPaths[path.Buffer()] = copy;
        mPrivate->mReferences.AddXRefProject(path, ExtractDirectory(path));
        KLevel level = {path, copy, {}, 0, false, true};
        level.mIsScanned = CollectDependencies(path, level.mDependencies, mPrivate->mReferences);
        levels.push_back(std::move(level));
        return true;
    };

    bool isGood = enter(file);
    while (!levels.empty()) {
        KLevel& level = levels.back();
        if (level.mIsScanned && level.mIsGood && level.mNext < level.mDependencies.size()) {
            const KString path = level.mDependencies[level.mNext++].mResolvedPath;
            if (!enter(path)) level.mIsGood = false;
            continue;
        }
        // If the `#include` directives of a copy can't be changed, the copy is useless, and the function
        // fails. But if `CollectDependencies` has returned false, the unchanged copy is accepted. This
        // happens if the file is too large, or if an included file wasn't found.
        if (level.mIsGood && !RewriteDependencies(level.mFile, level.mCopy, level.mDependencies)) {
            level.mIsGood = !level.mIsScanned;
        }
        mPrivate->mReferences.RemoveXRefProject(level.mFile);
        isGood = level.mIsGood;
        levels.pop_back();
        if (!levels.empty() && !isGood) levels.back().mIsGood = false;
    }
    return isGood;
}

bool KZemProcessorShaderDependency::CollectDependencies(const KString& file, KZemDependencyList& dependencies,
                                                        const KZemXRefManager& references)
{
    std::string text;
    if (!ReadText(file, text)) return false;
    size_t start = text.find(kInclude);
    while (start != text.npos && start + kInclude.size() < text.size()) {
        const size_t open = text.find_first_of("\"<", start + kInclude.size());
        const size_t close = open == text.npos ? open : text.find(text[open] == '<' ? '>' : '"', open + 1);
        size_t end = start + kInclude.size();
        if (close != text.npos) {
            end = close + 1;
            const std::string name = text.substr(open + 1, close - open - 1);
            KString path;
            if (!references.GetResolvedUrl(name.c_str(), path)) return false;
            dependencies.push_back({KString(text.data() + start, end - start), path});
        }
        start = text.find(kInclude, end);
    }
    return true;
}

bool KZemProcessorShaderDependency::RewriteDependencies(const KString& file, const KString& copy,
                                                        const KZemDependencyList& dependencies)
{
    std::vector<std::string> directives;
    for (const KZemDependency& dependency : dependencies) {
        const KString* included = mPrivate->FindCopy(dependency.mResolvedPath);
        if (!included) return false;
        directives.push_back("#include \"" + std::string(ExtractFileName(*included).Buffer()) + '"');
    }
    std::string text;
    if (!ReadText(file, text)) return false;
    // Continue the search after the replaced directive. Its new text can be equal to the old text of a later
    // directive, which still has to be replaced.
    size_t position = 0;
    for (size_t i = 0; i < directives.size(); ++i) {
        const KString& directive = dependencies[i].mDirective;
        const std::string_view old(directive.Buffer(), directive.GetLen());
        position = text.find(old, position);
        if (position == text.npos) return false;
        text.replace(position, old.size(), directives[i]);
        position += directives[i].size();
    }
    return directives.empty() || platform::ReplaceFile(copy.Buffer(), text);
}

}  // namespace zemsdk_vq_infra
