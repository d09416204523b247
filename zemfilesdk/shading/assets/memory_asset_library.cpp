#include "zemfilesdk/shading/assets/memory_asset_library.h"

#include <algorithm>
#include <random>
#include <set>
#include <stdexcept>

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/fileio/safe_path.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/property/value_types.h"
#include "zemfilesdk/shading/assets/memory_asset_library_p.h"

namespace zemsdk_vq_infra {

namespace memory_assets {
namespace {

constexpr char kBaseSchema[] = "BaseSchema";

/// Returns a random id. It has 128 bits, so that assets in different files don't get the same id.
std::string MakeId()
{
    static thread_local std::mt19937_64 generator = [] {
        std::random_device device;
        std::seed_seq seed{device(), device(), device(), device(), device(), device(), device(), device()};
        return std::mt19937_64(seed);
    }();
    std::string id;
    for (uint64_t bits : {generator(), generator()}) {
        for (int i = 0; i < 16; ++i, bits >>= 4) id += "0123456789abcdef"[bits & 0xF];
    }
    return id;
}

/// Inserts the number before the extension: "wood.png" becomes "wood_1.png". Returns the name unchanged if
/// the number is 0.
std::string Numbered(std::string name, int number)
{
    const size_t mark = name.find_last_of("./\\");
    const size_t position = mark != std::string::npos && name[mark] == '.' ? mark : name.size();
    return number == 0 ? name : name.insert(position, "_" + std::to_string(number));
}

bool HasContent(const std::string& path, const std::string& content)
{
    platform::FileStatus status;
    std::string present;
    return platform::IsRegularFile(path) && platform::GetStatus(path, status) &&
           status.size == content.size() && platform::ReadFile(path, present) && present == content;
}

bool IsValid(const KZemAssetPropertyDefinition& definition)
{
    const int kind = definition.mKind;
    const bool isList = IsList(definition);
    const bool isText =
        kind == IProperty::eString || kind == IProperty::eIdentifier || kind == IProperty::eText;
    if (definition.mName == kBaseSchema && (isList || !isText)) return false;
    return !definition.mName.empty() && definition.mCount >= (isList ? 0 : 1);
}

class PathResolver final : public IPathResolver {
public:
    explicit PathResolver(const char* root) : mRoot(KFullPath(root && *root ? root : "."))
    {
        KAppendPathSeparator(mRoot);
    }

    const KString& GetRoot() const { return mRoot; }

    bool resolve(const UTF8String& path, UTF8String& resolved) override
    {
        // The path can be a "file:" URI, because assets store absolute paths in this form.
        const KString name = zemURI(path.value()).ConvertToFileName();
        for (size_t i = 0; i <= mFolders.size(); ++i) {
            const KString file = MakeFullPath(i < mFolders.size() ? mFolders[i] : mRoot, name);
            if (!platform::IsRegularFile(file.Buffer())) continue;
            resolved.set(file.Buffer());
            return true;
        }
        resolved = path;
        return false;
    }

    int pathCount() const override { return int(mFolders.size()); }

    bool searchPath(int index, UTF8String& folder) const override
    {
        if (size_t(index) >= mFolders.size()) return false;
        folder.set(mFolders[size_t(index)].Buffer());
        return true;
    }

    void addSearchPath(const UTF8String& folder) override
    {
        const KString full = MakeFullPath(mRoot, folder.value());
        if (std::find(mFolders.begin(), mFolders.end(), full) == mFolders.end()) mFolders.push_back(full);
    }

private:
    KString mRoot;
    std::vector<KString> mFolders;
};

/// Embeds files in a library that is being stored. Each file is embedded only once, and gets a unique name
/// and URI.
class Embedder {
public:
    const std::string& Embed(const std::string& path, EmbeddedFiles& files)
    {
        std::string& uri = mUris[path];
        if (!uri.empty()) return uri;
        auto file = std::make_shared<EmbeddedFile>();
        if (!platform::ReadFile(path, file->mBytes)) throw std::runtime_error("Unable to read file " + path);
        const std::string name = ExtractFileName(path.c_str()).Buffer();
        do {
            file->mName = Numbered(name, mNextNumbers[name]++);
        } while (!mNames.insert(file->mName).second);
        // The random id makes the URI unique. Otherwise an outdated URI from another library could lead to
        // this file.
        uri = kEmbeddedUriPrefix + MakeId() + "/" + file->mName;
        files[uri] = file;
        return uri;
    }

private:
    std::unordered_map<std::string, std::string> mUris;
    std::unordered_map<std::string, int> mNextNumbers;
    std::set<std::string> mNames;
};

class Library final : public IAssetLibrary {
public:
    Library(std::shared_ptr<PathResolver> resolver, const LibraryOptions& options, Content content)
        : mResolver(std::move(resolver)), mOptions(options), mContent(std::move(content))
    {
    }

    bool addInstance(IAssetInstance* instance, UTF8String& id) override
    {
        auto* ours = dynamic_cast<Instance*>(instance);
        if (!ours || !mContent.Add(*ours)) return false;
        id.set(ours->mId.c_str());
        return true;
    }

    void serialize(IDataStream& stream, IAssetSerializer::IPathSerializer& paths) override
    {
        Embedder embedder;
        const std::string bytes = Store(mContent, [&](const std::string& path, EmbeddedFiles& files) {
            const UTF8String given = path.c_str();
            UTF8String stored = given;
            paths.serializePath(given, stored);
            // If the file is embedded in this library, it may not exist anywhere else. So embed it in the
            // stored library too, even if `eEmbedExternalFiles` isn't set.
            if (const auto inside = FindFile(path); inside != mContent.mFiles.end()) {
                return files.insert(*inside).first->first;
            }
            UTF8String file;
            const bool embeds =
                mOptions.flags[LibraryOptions::eEmbedExternalFiles] && mResolver->resolve(given, file);
            return embeds ? embedder.Embed(file.value(), files) : std::string(stored.value());
        });
        if (stream.write(bytes.data(), bytes.size()) != bytes.size() || !stream.flush()) {
            throw std::runtime_error("Unable to write the asset library");
        }
    }

    void setOptions(const LibraryOptions& options) override { mOptions = options; }

    bool extractFile(UTF8String& path, const UTF8String& uri, const UTF8String& folder,
                     bool overwrite) override
    {
        const auto found = FindFile(uri.value());
        if (found == mContent.mFiles.end() || folder.isEmpty()) return false;
        const EmbeddedFile& file = *found->second;
        KString target;
        KString name;
        if (!KZemMakeSafePath(folder.value(), file.mName.c_str(), target, &name)) return false;
        for (int number = 1; !HasContent(target.Buffer(), file.mBytes); ++number) {
            platform::FileStatus status;
            if (!platform::GetStatus(target.Buffer(), status) ||
                (overwrite && platform::IsRegularFile(target.Buffer()))) {
                if (!platform::MakeFolders(ExtractDirectory(target).Buffer()) ||
                    !platform::ReplaceFile(target.Buffer(), file.mBytes)) {
                    return false;
                }
                break;
            }
            if (!KZemMakeSafePath(folder.value(), Numbered(name.Buffer(), number).c_str(), target))
                return false;
        }
        path.set(target.Buffer());
        return true;
    }

    void release() override { delete this; }

private:
    /// Finds an embedded file by its URI. Also accepts URIs with `\` instead of `/`, because functions such
    /// as `KCleanPath` can replace the separators.
    EmbeddedFiles::const_iterator FindFile(std::string uri) const
    {
        std::replace(uri.begin(), uri.end(), '\\', '/');
        return mContent.mFiles.find(uri);
    }

    std::shared_ptr<PathResolver> mResolver;
    LibraryOptions mOptions;
    Content mContent;
};

class LibraryReader final : public IAssetLibraryReader {
public:
    bool read(IDataStream& stream, ILibraryRequest*) override
    {
        mContent = Content();
        if (!stream.open()) return false;
        const int64_t size = stream.rseek(0, IDataStream::eEnd);
        if (size <= 0 || size > kMaxStoredSize || stream.rseek(0, IDataStream::eStart) != 0) return false;
        std::string bytes(size_t(size), '\0');
        if (stream.read(bytes.data(), bytes.size()) != bytes.size()) return false;
        if (!Load(std::move(bytes), mContent)) return false;
        // Readers can't extract embedded files, so don't keep them in memory.
        mContent.mFiles.clear();
        return true;
    }

    IAssetInstance* findInstance(const UTF8String& id) override
    {
        const auto found = mContent.mInstancesById.find(id.value());
        return found == mContent.mInstancesById.end() ? nullptr : found->second->newReference();
    }

    void release() override { delete this; }

private:
    Content mContent;
};

struct LibraryRequest final : ILibraryRequest {};

}  // namespace
}  // namespace memory_assets

using namespace memory_assets;

struct KZemMemoryAssetLibraryManager::Private {
    std::shared_ptr<PathResolver> mResolver;
    std::unordered_map<std::string, std::shared_ptr<Schema>> mSchemas;
    LibraryRequest mRequest;
};

KZemMemoryAssetLibraryManager::KZemMemoryAssetLibraryManager(const char* rootFolder)
    : mPrivate(std::make_unique<Private>())
{
    mPrivate->mResolver = std::make_shared<PathResolver>(rootFolder);
}

KZemMemoryAssetLibraryManager::~KZemMemoryAssetLibraryManager() = default;

bool KZemMemoryAssetLibraryManager::AddSchema(const char* name, const char* assetType,
                                              std::vector<KZemAssetPropertyDefinition> properties)
{
    if (!name || !*name) return false;
    std::set<std::string> names;
    for (const auto& definition : properties) {
        if (!IsValid(definition) || !names.insert(definition.mName).second) return false;
    }
    if (names.count(kBaseSchema) == 0) properties.push_back({kBaseSchema, IProperty::eString});

    auto schema = std::make_shared<Schema>();
    schema->mName = name;
    schema->mTypeName = assetType ? assetType : "";
    schema->mProperties = std::move(properties);
    return mPrivate->mSchemas.emplace(name, std::move(schema)).second;
}

ILibraryRequest* KZemMemoryAssetLibraryManager::GetLibraryRequest()
{
    return &mPrivate->mRequest;
}

IAssetLibrary* KZemMemoryAssetLibraryManager::openLibrary(const WideString& path)
{
    const std::string name = UTF8String(path).value();
    platform::FileStatus status;
    std::string bytes;
    Content content;
    if (!platform::IsRegularFile(name) || !platform::GetStatus(name, status) ||
        int64_t(status.size) > kMaxStoredSize || !platform::ReadFile(name, bytes) ||
        !Load(std::move(bytes), content)) {
        return nullptr;
    }
    return new Library(mPrivate->mResolver, LibraryOptions(), std::move(content));
}

void KZemMemoryAssetLibraryManager::closeLibrary(IAssetLibrary* library)
{
    if (library) library->release();
}

IAssetLibrary* KZemMemoryAssetLibraryManager::createLibrary(const LibraryOptions& options)
{
    return new Library(mPrivate->mResolver, options, Content());
}

IAssetLibraryReader* KZemMemoryAssetLibraryManager::createLibraryReader()
{
    return new LibraryReader;
}

IPathResolver* KZemMemoryAssetLibraryManager::pathResolver()
{
    return mPrivate->mResolver.get();
}

UTF8String KZemMemoryAssetLibraryManager::rootFolder() const
{
    return mPrivate->mResolver->GetRoot().Buffer();
}

const IAssetSchema* KZemMemoryAssetLibraryManager::findSchema(const UTF8String& name) const
{
    const auto found = mPrivate->mSchemas.find(name.value());
    return found == mPrivate->mSchemas.end() ? nullptr : found->second.get();
}

IAssetInstance* KZemMemoryAssetLibraryManager::createInstance(const IAssetSchema* schema,
                                                              const UTF8String& id, const UTF8String& name)
{
    // Reject schemas that were read from a library. Their `mCount` values haven't been checked, and could be
    // huge.
    if (!schema || findSchema(schema->name()) != schema) return nullptr;
    const auto& own = mPrivate->mSchemas.at(schema->name().value());
    InstanceReference instance = Instance::Create(own, id.isEmpty() ? MakeId() : id.value(), name.value());
    for (const auto& property : instance->mProperties) {
        if (property->mValue) property->mValue->resize(property->mDefinition.mCount);
        if (property->mDefinition.mName == kBaseSchema) {
            std::get<ValueData::Bytes>(property->mData.mEntries).front() = own->mName;
        }
    }
    return instance.release();
}

}  // namespace zemsdk_vq_infra
