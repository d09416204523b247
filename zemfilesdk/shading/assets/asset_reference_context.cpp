#include "zemfilesdk/shading/assets/asset_reference_context.h"

#include <limits>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/property/connection_indices_p.h"
#include "zemfilesdk/property/property_page.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/assets/asset_conversion_p.h"
#include "zemfilesdk/shading/assets/asset_path_serializer.h"

namespace zemsdk_vq_infra {

using namespace quillmar::platform::assets;
using quillmar::platform::core::io::FileDataStream;

namespace {

constexpr char kProxyId[] = "QMARAssetReferenceID";
constexpr char kProxyPrefix[] = "ProxyObject_";
constexpr char kNameSpace[] = "QMARAsset";
constexpr char kTemporaryPrefix[] = "QMARAssets_";
constexpr size_t kBufferSize = 4096;

/// The name of an object that contains the asset library of a document, and the name of the property that
/// stores the library. A file can contain several such objects, for older and newer readers. `FindHolder`
/// returns the first one in the order of `kHolders`.
struct KHolder {
    const char* mName;
    const char* mBlobName;
};
constexpr KHolder kHolders[] = {
    {"QMARAssetReferencesVersion3.0", "QMARAssetReferencesBlobVersion3.0"},
    {"QMARAssetReferencesCurrent", "QMARAssetReferencesBlobCurrent"},
    {"QMARAssetReferences", "QMARAssetReferencesBlob"},
};
constexpr const KHolder& kCurrentHolder = kHolders[0];
constexpr const KHolder& kLegacyHolder = kHolders[2];

constexpr kZemConnectionType kUsualConnection = eZemConnectionFirst2 | eZemConnectionSecond1;

IAssetLibraryManager* GetPlatform()
{
    return static_cast<IAssetLibraryManager*>(KZemSdkManager::GetQMARAssetLibraryManager());
}

KZemObject* GetOwner(const KZemPropertyHandle& end)
{
    return KZemProperty(end).GetZemObject();
}

/// Returns the object whose root property is `end`, or null if `end` isn't a root property.
KZemObject* GetObject(const KZemPropertyHandle& end)
{
    return end.IsRoot() ? GetOwner(end) : nullptr;
}

// Functions that copy a list of connections. A loop that changes connections has to iterate over such a copy.

std::vector<KZemPropertyHandle> ListDestinations(const KZemPropertyHandle& source)
{
    std::vector<KZemPropertyHandle> destinations;
    for (int i = 0, count = source.GetDstCount(nullptr); i < count; ++i)
        destinations.push_back(source.GetDst(nullptr, i));
    return destinations;
}

std::vector<KZemObject*> ListSources(const KZemPropertyHandle& destination)
{
    std::vector<KZemObject*> sources;
    for (int i = 0, count = destination.GetSrcCount(nullptr); i < count; ++i) {
        if (KZemObject* source = GetObject(destination.GetSrc(nullptr, i))) sources.push_back(source);
    }
    return sources;
}

using KObjects = std::unordered_set<const KZemObject*>;

/// Calls `enter` once for each object that is a direct or indirect source of the document, except for the
/// root node of a scene. If `enter` returns false for an object, the sources of this object are skipped.
/// Returns the document and all objects that were found.
template <class Enter>
KObjects WalkDocument(KZemDocument& document, Enter enter)
{
    KObjects visited = {&document};
    std::vector<KZemObject*> open = {&document};
    const KZemScene* scene = KZemCheckedCast<KZemScene>(&document);
    if (KZemNode* root = scene ? scene->GetRootNode() : nullptr) {
        visited.insert(root);
        open.push_back(root);
    }
    for (size_t next = 0; next < open.size(); ++next) {
        for (KZemObject* source : ListSources(open[next]->GetPropertyHandle())) {
            if (visited.insert(source).second && enter(*source)) open.push_back(source);
        }
    }
    return visited;
}

KZemObject* FindHolder(const KZemDocument& document, const KHolder& holder)
{
    return document.FindSrcObject(KZemObject::ClassId, holder.mName);
}

KZemObject* FindHolder(const KZemDocument& document)
{
    for (const KHolder& holder : kHolders) {
        if (KZemObject* found = FindHolder(document, holder)) return found;
    }
    return nullptr;
}

zemBlob GetLibrary(const KZemObject* holder)
{
    for (const KHolder& row : kHolders) {
        const KZemProperty blob = holder ? holder->FindProperty(row.mBlobName) : KZemProperty();
        if (blob.IsValid()) return KZemGet<zemBlob>(blob);
    }
    return zemBlob();
}

/// If the object is a proxy, returns its property with the id of the asset. Otherwise, returns an invalid
/// property.
///
/// A proxy must be a plain `KZemObject`, and mustn't contain the asset library. Without these checks, a file
/// could mark other objects, such as nodes, as proxies, and reading the file would destroy them.
KZemProperty FindProxyId(const KZemObject& object)
{
    if (object.GetClassId() != KZemObject::ClassId) return KZemProperty();
    const KZemProperty id = object.FindProperty(kProxyId);
    for (const KHolder& holder : kHolders) {
        if (id.IsValid() && object.FindProperty(holder.mBlobName).IsValid()) return KZemProperty();
    }
    return id;
}

/// Whether the document contains an asset library, and proxies that couldn't be replaced by their assets when
/// the document was read.
bool HoldsProxies(KZemDocument& document)
{
    if (GetLibrary(FindHolder(document)).Size() == 0) return false;
    // Search the whole document, because proxies can also be in nested documents.
    bool holds = false;
    WalkDocument(document, [&](const KZemObject& object) {
        holds = holds || FindProxyId(object).IsValid();
        return !holds;
    });
    return holds;
}

/// A temporary file from which the asset platform reads a library, or to which it writes one. The destructor
/// deletes the file.
class KTemporaryFile {
public:
    KTemporaryFile() : mFolder(platform::MakeTemporaryFolder("", kTemporaryPrefix)) {}
    KTemporaryFile(const KTemporaryFile&) = delete;
    KTemporaryFile& operator=(const KTemporaryFile&) = delete;
    ~KTemporaryFile()
    {
        if (IsValid()) platform::DeleteFolder(mFolder, true);
    }

    bool IsValid() const { return !mFolder.empty(); }
    WideString GetPath() const { return UTF8String((mFolder + "assets.qmarlib").c_str()); }

private:
    std::string mFolder;
};

bool SerializeLibrary(IAssetLibraryManager& platform, IAssetLibrary& library, zemBlob& bytes)
{
    const KTemporaryFile file;
    if (!file.IsValid()) return false;
    FileDataStream output(file.GetPath(), L"wb+", kBufferSize);
    if (!output.open()) return false;
    KZem7AssetPathSerializer paths(platform);
    library.serialize(output, paths);
    if (!output.close()) return false;

    FileDataStream input(file.GetPath(), L"rb+", kBufferSize);
    if (!input.open()) return false;
    const int64_t size = input.rseek(0, FileDataStream::eEnd);
    if (size <= 0 || size > std::numeric_limits<int>::max() || input.rseek(0, FileDataStream::eStart) != 0)
        return false;
    bytes = zemBlob(int(size));
    return input.read(bytes.Modify(), size_t(size)) == size_t(size);
}

// Functions that change connections without notifying the connected objects.

struct KConnection {
    KZemPropertyHandle mSource;
    KZemPropertyHandle mDestination;
};

/// Replaces the connection `old` by `next`, or only removes `old` if `next` is empty. Returns the indices
/// that `old` had in the lists of connections of its source and its destination.
///
/// If `next` has the same source or the same destination as `old`, it gets the index of `old` in the list of
/// this property. In the list of a different property, `next` is added at the end.
KZemConnectionIndices Replace(const KConnection& old, const KConnection& next)
{
    const auto oldIndices = KZemConnectionIndices::Find(old.mSource, old.mDestination);
    KZemPropertyHandle destination = old.mDestination;
    destination.DisconnectSrc(old.mSource);
    if (!next.mSource.Valid()) return oldIndices;

    constexpr int kLast = std::numeric_limits<int>::max();
    KZemConnectionIndices newIndices = oldIndices;
    if (next.mSource != old.mSource) newIndices.mDestinationIndex = kLast;
    if (next.mDestination != old.mDestination) newIndices.mSourceIndex = kLast;
    if (newIndices.Connect(next.mSource, next.mDestination)) return oldIndices;
    // `Connect` fails for properties that have never had a connection, so make and remove an ordinary
    // connection first.
    destination = next.mDestination;
    if (destination.ConnectSrc(next.mSource, newIndices.mType)) {
        destination.DisconnectSrc(next.mSource);
        newIndices.Connect(next.mSource, next.mDestination);
    }
    return oldIndices;
}

class KConnectionChanges {
public:
    void Remove(const KConnection& old) { Replace(old, {}); }

    void Replace(const KConnection& old, const KConnection& next)
    {
        const auto oldIndices = zemsdk_vq_infra::Replace(old, next);
        mChanges.push_back({old, next, oldIndices, Hold(old), Hold(next)});
    }

    void Add(const KConnection& next)
    {
        KZemPropertyHandle destination = next.mDestination;
        if (destination.ConnectSrc(next.mSource, kUsualConnection))
            mChanges.push_back({{}, next, {}, {}, Hold(next)});
    }

    /// Undoes the last change first, because each stored index refers to the list of connections as it was
    /// right before the change. Doesn't restore connections whose objects have been destroyed.
    void Undo()
    {
        for (; !mChanges.empty(); mChanges.pop_back()) {
            const KChange& change = mChanges.back();
            KZemPropertyHandle destination = change.mNew.mDestination;
            if (change.mNewOwners.AreAlive()) destination.DisconnectSrc(change.mNew.mSource);
            if (change.mOldOwners.AreAlive())
                change.mOldIndices.Connect(change.mOld.mSource, change.mOld.mDestination);
        }
    }

private:
    struct KOwners {
        bool AreAlive() const { return mSource.Get() && mDestination.Get(); }

        KZemWeakPointer<KZemObject> mSource;
        KZemWeakPointer<KZemObject> mDestination;
    };
    struct KChange {
        KConnection mOld;
        KConnection mNew;
        KZemConnectionIndices mOldIndices;
        KOwners mOldOwners;
        KOwners mNewOwners;
    };

    static KOwners Hold(const KConnection& connection)
    {
        if (!connection.mSource.Valid()) return {};
        return {GetOwner(connection.mSource), GetOwner(connection.mDestination)};
    }

    std::vector<KChange> mChanges;
};

struct KAsset {
    KZemObject* mObject;
    KString mId;
};

struct KFoundAssets {
    std::vector<KAsset> mAssets;
    /// The document and all objects that `WalkDocument` has found, including the assets.
    KObjects mVisited;
};

/// Adds the assets of the document to the library, and returns them. Assets that the library doesn't accept
/// aren't returned, so they are written to the file as ordinary objects.
KFoundAssets AddAssets(KZemDocument& document, KZemAssetConverter& converter, IAssetLibraryManager& platform,
                       IAssetLibrary& library)
{
    KFoundAssets found;
    found.mVisited = WalkDocument(document, [&](KZemObject& object) {
        const auto instance = converter.CreateAssetInstance(&object, platform);
        UTF8String id;
        if (!instance || !library.addInstance(instance.get(), id)) return true;
        found.mAssets.push_back({&object, id.value()});
        return false;
    });
    return found;
}

}  // namespace

struct KZemAssetReferenceContext::Private {
    explicit Private(KZemSdkManager& manager) : mManager(manager) {}

    void PutProxies(KZemDocument& document, const KFoundAssets& found, const KZemAssetConverter& converter);
    KZemObject* CreateProxy(const KAsset& asset);
    void DetachTrees(KZemDocument& document, const std::vector<KAsset>& assets);
    void StoreReferences(KZemDocument& document, const KHolder& holder, const zemBlob& library);

    KZemSdkManager& mManager;
    KString mMediaFolder;
    bool mEmbedsFiles = false;

    // Members that are used while a document is written. `RestoreAfterWrite` resets them.

    std::unordered_map<const KZemObject*, KZemObject*> mProxies;
    KConnectionChanges mChanges;
    /// Objects that are destroyed after the write: the proxies, the objects that contain the new libraries,
    /// and the objects with outdated libraries.
    std::vector<KZemWeakPointer<KZemObject>> mTemporaries;
};

KZemAssetReferenceContext::KZemAssetReferenceContext(KZemSdkManager& manager)
    : mPrivate(std::make_unique<Private>(manager))
{
}

KZemAssetReferenceContext::~KZemAssetReferenceContext()
{
    RestoreAfterWrite(nullptr);
}

void KZemAssetReferenceContext::SetMediaFolder(const KString& folder)
{
    mPrivate->mMediaFolder = folder;
}

void KZemAssetReferenceContext::SetEmbedsFiles(bool embeds)
{
    mPrivate->mEmbedsFiles = embeds;
}

// Writing.

bool KZemAssetReferenceContext::WriteAssetReferences(KZemDocument* document)
{
    IAssetLibraryManager* platform = GetPlatform();
    if (!document || !platform || HoldsProxies(*document)) return true;

    // Create the library before the document is changed: if the platform fails, there is nothing to undo.
    KZemAssetConverter converter;
    KFoundAssets found;
    zemBlob current, legacy;
    try {
        LibraryOptions options;
        options.flags[LibraryOptions::eEmbedExternalFiles] = mPrivate->mEmbedsFiles;
        // Asset platforms expect these two flags to be set, and define what they mean.
        options.flags[4] = options.flags[6] = true;
        const KZemAssetReference<IAssetLibrary> library(platform->createLibrary(options));
        if (!library) return true;
        found = AddAssets(*document, converter, *platform, *library);
        if (!SerializeLibrary(*platform, *library, current)) {
            if (!found.mAssets.empty()) return false;
            current.Clear();
        }
        if (!document->GetPropertyHandle().Find("OOP", true).Valid()) {
            options.flags[LibraryOptions::eLegacy] = true;
            library->setOptions(options);
            if (!SerializeLibrary(*platform, *library, legacy)) legacy.Clear();
        }
    } catch (...) {
        return false;
    }
    mPrivate->PutProxies(*document, found, converter);
    mPrivate->DetachTrees(*document, found.mAssets);
    mPrivate->StoreReferences(*document, kCurrentHolder, current);
    mPrivate->StoreReferences(*document, kLegacyHolder, legacy);
    return true;
}

KZemObject* KZemAssetReferenceContext::Private::CreateProxy(const KAsset& asset)
{
    const KString name = KString(kProxyPrefix) + asset.mObject->GetName();
    KZemObject* proxy = KZemObject::Create(&mManager, name.Buffer());
    if (!proxy) return nullptr;
    mTemporaries.push_back(proxy);
    KZemProperty::Create(proxy, kProxyId, DTString).Set(&asset.mId, eZemString);
    return proxy;
}

void KZemAssetReferenceContext::Private::PutProxies(KZemDocument& document, const KFoundAssets& found,
                                                    const KZemAssetConverter& converter)
{
    for (const KAsset& asset : found.mAssets) {
        if (KZemObject* proxy = CreateProxy(asset)) mProxies[asset.mObject] = proxy;
    }
    // Whether the proxy of an asset replaces the asset as a source of the property `end`. Returns false if
    // `end` belongs to another asset, or to a document or collection outside of `document`.
    const auto usesProxy = [&](const KZemPropertyHandle& end) {
        const KZemObject* owner = GetOwner(end);
        if (!owner || mProxies.count(owner) > 0) return false;
        return found.mVisited.count(owner) > 0 || (!end.IsRoot() && !owner->Is(KZemDocument::ClassId));
    };

    for (const KAsset& asset : found.mAssets) {
        const auto entry = mProxies.find(asset.mObject);
        if (entry == mProxies.end()) continue;
        KZemObject& proxy = *entry->second;
        const KZemPropertyHandle object = asset.mObject->GetPropertyHandle();
        for (const KZemPropertyHandle& user : ListDestinations(object)) {
            if (usesProxy(user)) mChanges.Replace({object, user}, {proxy.GetPropertyHandle(), user});
        }
        // If the asset belongs to another document, the proxy isn't in a document yet. Add it to `document`,
        // so that it is written.
        if (!proxy.GetDocument()) mChanges.Add({proxy.GetPropertyHandle(), document.GetPropertyHandle()});

        // An asset can have sources that aren't assets. The asset library can't contain them, so connect them
        // to the proxy, with which they are written.
        for (KZemPropertyHandle p = object.GetNextConnected(); p.Valid(); p = p.GetNextConnected()) {
            for (const KZemObject* source : ListSources(p)) {
                if (converter.HasInstance(source)) continue;
                const KZemProperty standIn =
                    KZemProperty::Create(&proxy, p.GetName(), KZemProperty(p).GetPropertyDataType());
                const KZemPropertyHandle end = proxy.GetPropertyHandle().Find(p.GetName(), true);
                if (!standIn.IsValid()) continue;
                mChanges.Replace({source->GetPropertyHandle(), p}, {source->GetPropertyHandle(), end});
            }
        }
    }
}

/// Disconnects objects from the document if only assets use them, so that they aren't written.
void KZemAssetReferenceContext::Private::DetachTrees(KZemDocument& document,
                                                     const std::vector<KAsset>& assets)
{
    std::vector<KZemObject*> tree;
    KObjects leaving;
    const auto enterSources = [&](const KZemObject& object) {
        for (KZemObject* source : ListSources(object.GetPropertyHandle())) {
            const bool isOther = mProxies.count(source) == 0 && !source->Is(KZemDocument::ClassId);
            if (isOther && leaving.insert(source).second) tree.push_back(source);
        }
    };
    for (const KAsset& asset : assets) {
        if (mProxies.count(asset.mObject) > 0) enterSources(*asset.mObject);
    }
    for (size_t next = 0; next < tree.size(); ++next) enterSources(*tree[next]);

    // Keep objects that are also used by objects other than assets, and all sources of the kept objects.
    std::vector<const KZemObject*> staying;
    const auto stay = [&](const KZemObject* object) {
        if (leaving.erase(object) > 0) staying.push_back(object);
    };
    for (const KZemObject* object : tree) {
        for (const KZemPropertyHandle& user : ListDestinations(object->GetPropertyHandle())) {
            const KZemObject* owner = GetOwner(user);
            const bool goesToo = !owner || mProxies.count(owner) > 0 || leaving.count(owner) > 0;
            if (!goesToo && !owner->Is(KZemDocument::ClassId)) stay(object);
        }
    }
    for (size_t next = 0; next < staying.size(); ++next) {
        for (KZemPropertyHandle p = staying[next]->GetPropertyHandle(); p.Valid(); p = p.GetNextConnected()) {
            for (const KZemObject* source : ListSources(p)) stay(source);
        }
    }

    for (const KZemObject* object : tree) {
        if (leaving.count(object) == 0) continue;
        const KZemPropertyHandle source = object->GetPropertyHandle();
        for (const KZemPropertyHandle& user : ListDestinations(source)) {
            if (GetOwner(user) == &document) mChanges.Remove({source, user});
        }
    }
}

void KZemAssetReferenceContext::Private::StoreReferences(KZemDocument& document, const KHolder& holder,
                                                         const zemBlob& library)
{
    if (library.Size() == 0) return;
    if (KZemObject* previous = FindHolder(document, holder)) {
        const KZemPropertyHandle source = previous->GetPropertyHandle();
        for (const KZemPropertyHandle& user : ListDestinations(source)) {
            if (GetOwner(user) == &document) mChanges.Remove({source, user});
        }
        mTemporaries.push_back(previous);
    }
    KZemObject* references = KZemObject::Create(&mManager, holder.mName);
    if (!references) return;
    mTemporaries.push_back(references);
    references->SetNameSpace(kNameSpace);
    KZemProperty::Create(references, holder.mBlobName, DTBlob).Set(&library, eZemBlob);
    const KZemPropertyHandle root = document.GetPropertyHandle();
    mChanges.Add({references->GetPropertyHandle(), root});
    mChanges.Add({references->GetPropertyHandle(), root.Find("SourceObject", true)});
}

bool KZemAssetReferenceContext::RestoreAfterWrite(KZemDocument*)
{
    mPrivate->mChanges.Undo();
    mPrivate->mProxies.clear();
    const KZemPropertyPage::KTeardown teardown;
    for (const auto& temporary : std::exchange(mPrivate->mTemporaries, {})) {
        if (KZemObject* object = temporary.Get()) object->Destroy();
    }
    return true;
}

// Reading.

namespace {

struct KProxy {
    KZemObject* mProxy;
    /// The object that was created from the asset, or null if this failed.
    KZemObject* mObject = nullptr;
};

/// An open asset library, from which embedded files can be extracted. The destructor closes the library.
class KOpenLibrary {
public:
    KOpenLibrary(IAssetLibraryManager& platform, const WideString& path)
        : mPlatform(platform), mLibrary(platform.openLibrary(path))
    {
    }
    KOpenLibrary(const KOpenLibrary&) = delete;
    KOpenLibrary& operator=(const KOpenLibrary&) = delete;
    ~KOpenLibrary()
    {
        try {
            if (mLibrary) mPlatform.closeLibrary(mLibrary);
        } catch (...) {
        }
    }

    IAssetLibrary* Get() const { return mLibrary; }

private:
    IAssetLibraryManager& mPlatform;
    IAssetLibrary* mLibrary;
};

/// Reads the asset library in the file `path`, and creates the objects that will replace the proxies. Returns
/// false if the platform can't read the library.
bool MakeObjects(std::vector<KProxy>& proxies, const WideString& path, IAssetLibraryManager& platform,
                 ILibraryRequest* request, const KString& mediaFolder, KZemAssetConverter& converter,
                 KZemSdkManager& manager)
{
    FileDataStream stream(path, L"rb+", kBufferSize);
    const KZemAssetReference<IAssetLibraryReader> reader(platform.createLibraryReader());
    if (!reader || !reader->read(stream, request)) return false;
    const KOpenLibrary library(platform, path);
    for (KProxy& proxy : proxies) {
        const KString id = KZemGet<KString>(FindProxyId(*proxy.mProxy));
        const KZemAssetReference<IAssetInstance> instance(reader->findInstance(id.Buffer()));
        if (!instance) continue;
        if (library.Get() && !mediaFolder.IsEmpty())
            converter.ExtractAssetFiles(instance.get(), *library.Get(), mediaFolder);
        proxy.mObject = converter.GetAssetObject(instance.get(), manager);
    }
    return true;
}

/// Replaces the connection from the proxy to the property `user` by a connection from the object. First
/// connects the object in the usual way, so that listeners are notified. Then moves the new connection to the
/// index that the proxy had among the sources of `user`.
void ConnectInPlaceOfProxy(const KZemPropertyHandle& proxy, KZemObject& object,
                           const KZemPropertyHandle& user)
{
    const KZemPropertyHandle source = object.GetPropertyHandle();
    KZemProperty property = user;
    // The object may already be a member of the document, because connecting an object to another member adds
    // it to the document. Connecting it a second time would fail.
    const KZemObject* owner = GetObject(user);
    const bool isMember = owner && owner->Is(KZemDocument::ClassId) && property.IsConnectedSrcObject(&object);
    if (!isMember && !property.ConnectSrcObject(&object)) return;
    KZemPropertyHandle(user).DisconnectSrc(source);
    Replace({proxy, user}, {source, user});
}

/// Replaces a proxy by the object that was created from its asset, and destroys the proxy. Returns false and
/// keeps the proxy if there is no such object, or if one of the proxy's connections can't be replaced.
bool ReplaceProxy(const KProxy& entry, KZemDocument& document)
{
    if (!entry.mObject) return false;
    KZemObject& object = *entry.mObject;
    const KZemPropertyHandle proxy = entry.mProxy->GetPropertyHandle();
    for (const KZemPropertyHandle& user : ListDestinations(proxy)) ConnectInPlaceOfProxy(proxy, object, user);
    if (proxy.GetDstCount(nullptr) > 0) return false;

    if (KZemScene* scene = KZemCheckedCast<KZemScene>(&document)) scene->AddAssetInstances(&object);
    if (!object.GetDocument()) object.SetDocument(&document);
    for (KZemPropertyHandle p = proxy.GetNextConnected(); p.Valid(); p = p.GetNextConnected()) {
        for (KZemObject* source : ListSources(p)) {
            KZemProperty property =
                KZemProperty::Create(&object, p.GetName(), KZemProperty(p).GetPropertyDataType());
            if (!property.ConnectSrcObject(source)) continue;
            const KZemPropertyHandle end = object.GetPropertyHandle().Find(p.GetName(), true);
            KZemPropertyHandle(end).DisconnectSrc(source->GetPropertyHandle());
            Replace({source->GetPropertyHandle(), p}, {source->GetPropertyHandle(), end});
        }
    }
    // Disconnect the sources of the proxy first. Otherwise they could be destroyed together with the proxy.
    entry.mProxy->DisconnectAllSrcObject();
    entry.mProxy->Destroy();
    return true;
}

}  // namespace

bool KZemAssetReferenceContext::HasAssets(const KZemDocument& document)
{
    return GetPlatform() && KZemSdkManager::GetQMARAssetLibraryRequest() &&
           GetLibrary(FindHolder(document)).Size() > 0;
}

bool KZemAssetReferenceContext::ReadAssetReferences(KZemDocument* document)
{
    if (!document || !HasAssets(*document)) return true;
    IAssetLibraryManager* platform = GetPlatform();
    ILibraryRequest* request = KZemSdkManager::GetQMARAssetLibraryRequest();
    KZemObject* references = FindHolder(*document);
    const zemBlob library = GetLibrary(references);

    const KTemporaryFile file;
    if (!file.IsValid()) return false;
    FileDataStream output(file.GetPath(), L"wb+", kBufferSize);
    if (!output.open()) return false;
    output.write(library.Access(), size_t(library.Size()));
    if (!output.close()) return false;

    std::vector<KProxy> proxies;
    WalkDocument(*document, [&](KZemObject& object) {
        const bool isProxy = FindProxyId(object).IsValid();
        if (isProxy) proxies.push_back({&object});
        return !isProxy;
    });
    KZemAssetConverter converter;
    bool isRead = false;
    try {
        isRead = MakeObjects(proxies, file.GetPath(), *platform, request, mPrivate->mMediaFolder, converter,
                             mPrivate->mManager);
    } catch (...) {
        converter.DestroyObjects();
    }
    if (!isRead) return false;

    const KZemPropertyPage::KTeardown teardown;
    bool all = true;
    for (const KProxy& proxy : proxies) all = ReplaceProxy(proxy, *document) && all;
    if (!all) return true;
    references->DisconnectAllSrcObject();
    references->Destroy();
    return true;
}

}  // namespace zemsdk_vq_infra
