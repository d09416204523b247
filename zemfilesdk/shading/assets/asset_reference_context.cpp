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

/// The objects that may hold the library, in the order in which they are looked for, with their properties.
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

/// Null for a property within an object.
KZemObject* GetObject(const KZemPropertyHandle& end)
{
    return end.IsRoot() ? GetOwner(end) : nullptr;
}

// Lists that stay good while connections change.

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

/// Visits the objects that feed a document, directly or through others, each once. Where `enter` is false,
/// the walk goes no further. Answers all that were met.
template <class Enter>
KObjects WalkDocument(KZemDocument& document, Enter enter)
{
    KObjects met = {&document};
    std::vector<KZemObject*> open = {&document};
    const KZemScene* scene = KZemCheckedCast<KZemScene>(&document);
    if (KZemNode* root = scene ? scene->GetRootNode() : nullptr) {
        met.insert(root);
        open.push_back(root);
    }
    for (size_t next = 0; next < open.size(); ++next) {
        for (KZemObject* source : ListSources(open[next]->GetPropertyHandle())) {
            if (met.insert(source).second && enter(*source)) open.push_back(source);
        }
    }
    return met;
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

/// Invalid for any other object. Only plain objects are proxies: nothing else in a file may be replaced, the
/// library least of all.
KZemProperty FindProxyId(const KZemObject& object)
{
    if (object.GetClassId() != KZemObject::ClassId) return KZemProperty();
    const KZemProperty id = object.FindProperty(kProxyId);
    for (const KHolder& holder : kHolders) {
        if (id.IsValid() && object.FindProperty(holder.mBlobName).IsValid()) return KZemProperty();
    }
    return id;
}

/// Whether a read has left proxies, which the library in the document belongs to.
bool HoldsProxies(KZemDocument& document)
{
    if (GetLibrary(FindHolder(document)).Size() == 0) return false;
    // They may be deep in other documents.
    bool holds = false;
    WalkDocument(document, [&](const KZemObject& object) {
        holds = holds || FindProxyId(object).IsValid();
        return !holds;
    });
    return holds;
}

/// For the one file through which the platform gets and gives its libraries.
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

// Connections that change without a word to their owners.

struct KConnection {
    KZemPropertyHandle mSource;
    KZemPropertyHandle mDestination;
};

/// Makes a connection in the place of another, which goes: the same place in the list of each end that both
/// have in common, and the last in that of a new one. Answers the old place.
KZemConnectionIndices Replace(const KConnection& old, const KConnection& next)
{
    const auto oldPlace = KZemConnectionIndices::Find(old.mSource, old.mDestination);
    KZemPropertyHandle destination = old.mDestination;
    destination.DisconnectSrc(old.mSource);
    if (!next.mSource.Valid()) return oldPlace;

    constexpr int kLast = std::numeric_limits<int>::max();
    KZemConnectionIndices place = oldPlace;
    if (next.mSource != old.mSource) place.mDestinationIndex = kLast;
    if (next.mDestination != old.mDestination) place.mSourceIndex = kLast;
    if (place.Connect(next.mSource, next.mDestination)) return oldPlace;
    // A property that never had a connection knows no places yet.
    destination = next.mDestination;
    if (destination.ConnectSrc(next.mSource, place.mType)) {
        destination.DisconnectSrc(next.mSource);
        place.Connect(next.mSource, next.mDestination);
    }
    return oldPlace;
}

class KConnectionChanges {
public:
    void Remove(const KConnection& old) { Replace(old, {}); }

    void Replace(const KConnection& old, const KConnection& next)
    {
        const auto place = zemsdk_vq_infra::Replace(old, next);
        mChanges.push_back({old, next, place, Hold(old), Hold(next)});
    }

    void Add(const KConnection& next)
    {
        KZemPropertyHandle destination = next.mDestination;
        if (destination.ConnectSrc(next.mSource, kUsualConnection))
            mChanges.push_back({{}, next, {}, {}, Hold(next)});
    }

    /// In the reverse order, so that each place is counted in the list that it was read in. What has been
    /// destroyed meanwhile is left out.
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

struct KFound {
    std::vector<KAsset> mAssets;
    /// All that feeds the document, the assets too.
    KObjects mMet;
};

/// An asset that the library doesn't take is written like any other object.
KFound AddAssets(KZemDocument& document, KZemAssetConverter& converter, IAssetLibraryManager& platform,
                 IAssetLibrary& library)
{
    KFound found;
    found.mMet = WalkDocument(document, [&](KZemObject& object) {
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

    void PutProxies(KZemDocument& document, const KFound& found, const KZemAssetConverter& converter);
    KZemObject* CreateProxy(const KAsset& asset);
    void DetachTrees(KZemDocument& document, const std::vector<KAsset>& assets);
    void StoreReferences(KZemDocument& document, const KHolder& holder, const zemBlob& library);

    KZemSdkManager& mManager;
    KString mMediaFolder;
    bool mEmbedsFiles = false;

    // One write.

    std::unordered_map<const KZemObject*, KZemObject*> mProxies;
    KConnectionChanges mChanges;
    /// What goes after the write: all that was made for it, and older libraries, which nothing needs.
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

    // The document changes only when the platform has done its part.
    KZemAssetConverter converter;
    KFound found;
    zemBlob current, legacy;
    try {
        LibraryOptions options;
        options.flags[LibraryOptions::eEmbedExternalFiles] = mPrivate->mEmbedsFiles;
        // Platforms are given these two; what they stand for is their own affair.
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

void KZemAssetReferenceContext::Private::PutProxies(KZemDocument& document, const KFound& found,
                                                    const KZemAssetConverter& converter)
{
    for (const KAsset& asset : found.mAssets) {
        if (KZemObject* proxy = CreateProxy(asset)) mProxies[asset.mObject] = proxy;
    }
    // What is written of an object that is no asset, and isn't in another document.
    const auto isShown = [&](const KZemPropertyHandle& end) {
        const KZemObject* owner = GetOwner(end);
        if (!owner || mProxies.count(owner) > 0) return false;
        return found.mMet.count(owner) > 0 || (!end.IsRoot() && !owner->Is(KZemDocument::ClassId));
    };

    for (const KAsset& asset : found.mAssets) {
        const auto entry = mProxies.find(asset.mObject);
        if (entry == mProxies.end()) continue;
        KZemObject& proxy = *entry->second;
        const KZemPropertyHandle object = asset.mObject->GetPropertyHandle();
        for (const KZemPropertyHandle& user : ListDestinations(object)) {
            if (isShown(user)) mChanges.Replace({object, user}, {proxy.GetPropertyHandle(), user});
        }
        // It may belong to another document.
        if (!proxy.GetDocument()) mChanges.Add({proxy.GetPropertyHandle(), document.GetPropertyHandle()});

        // What the platform can't hold feeds the proxy.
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

/// What feeds assets alone leaves the document with them.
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

    // Whatever something else uses stays, with all that feeds it.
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
    /// Null when there is none.
    KZemObject* mObject = nullptr;
};

/// The library file that hands out the files inside it.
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

/// False when the platform refuses the library.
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

/// The object is connected as any other, so that the owners hear of it, and then gets the proxy's place.
void ConnectInPlaceOfProxy(const KZemPropertyHandle& proxy, KZemObject& object,
                           const KZemPropertyHandle& user)
{
    const KZemPropertyHandle source = object.GetPropertyHandle();
    KZemProperty property = user;
    // With an earlier connection it may have joined the document.
    const KZemObject* owner = GetObject(user);
    const bool isMember = owner && owner->Is(KZemDocument::ClassId) && property.IsConnectedSrcObject(&object);
    if (!isMember && !property.ConnectSrcObject(&object)) return;
    KZemPropertyHandle(user).DisconnectSrc(source);
    Replace({proxy, user}, {source, user});
}

/// False when the proxy is still needed.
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
    // It would take them along.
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
