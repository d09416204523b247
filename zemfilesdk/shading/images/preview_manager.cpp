/*
 * Keeps two registries: the factories of each class, and the previews in use with their reference
 * counts. A request for a generator collects the factories of the object's class, and of its
 * parents if asked, and uses the last one that accepts the object. Previews are addressed by their
 * position in a vector, so removing an entry shifts the indices of all later ones, and callers
 * must look an index up again after such a change. `RegisterPreview` adds an entry without
 * references, `RefPreview` counts its users, and the `UnrefPreview` call that brings the count to
 * 0 removes the entry and destroys the preview.
 */
#include "zemfilesdk/shading/images/preview_manager.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/shading/materials/swatch_scene.h"

namespace zemsdk_vq_infra {

namespace {

using KFactories = std::vector<KZemPreviewGeneratorFactory*>;

/// Identifies what a preview shows. Contains the unique ids of objects instead of their addresses, because a
/// new object can have the same address as a destroyed one.
struct KPreviewKey {
    KPreviewKey(const KZemPreviewGenerator& generator, const KZemObject& target, const KZemSwatchScene* scene)
        : mTarget(target.GetUniqueID()), mUpdateId(target.GetUpdateId()),
          mGeneratorClass(generator.GetClassId())
    {
        if (scene) mSwatchScene = scene->GetUniqueID();
    }

    bool operator==(const KPreviewKey& other) const
    {
        return mTarget == other.mTarget && mUpdateId == other.mUpdateId &&
               mGeneratorClass == other.mGeneratorClass && mSwatchScene == other.mSwatchScene;
    }

    uint64_t mTarget;
    // When the target's update id changes, older entries stop matching, so the next request
    // generates a new preview, while the old one stays until its users release it.
    int mUpdateId;
    kZemClassId mGeneratorClass;
    // Empty if there is no swatch scene. Two keys without a scene match, but a key without a scene
    // doesn't match a key with one.
    std::optional<uint64_t> mSwatchScene;
};

/// A preview that is in use, and a clone of its generator. The pointers are weak, because both objects can be
/// destroyed without a call of `ReleasePreview`, for example together with their document.
struct KEntry {
    void DestroySettings() const
    {
        if (KZemObject* settings = mSettings.Get()) settings->Destroy();
    }

    KPreviewKey mPreviewKey;
    KZemWeakPointer<KZemObject> mPreview;
    /// A clone of the generator that created the preview. It keeps the settings that this generator had at
    /// that time. If the clone is null, the settings are unknown, so `FindPreview` ignores the preview.
    KZemWeakPointer<KZemObject> mSettings;
    int mRefCount = 0;
};

}  // namespace

struct KZemPreviewManager::KPrivate {
    const KFactories& GetOwnFactories(const kZemClassId& classId) const
    {
        // This empty list is allocated once and never freed, so the returned reference stays
        // valid. Looking up a class without factories therefore adds nothing to the map.
        static const auto& none = *new KFactories;
        const auto found = mFactories.find(classId.GetClassIdInfo());
        return found != mFactories.end() ? found->second : none;
    }

    KFactories GetFactories(kZemClassId classId, bool recursive) const
    {
        KFactories all;
        for (; classId; classId = recursive ? classId.GetParent() : kZemClassId()) {
            const KFactories& own = GetOwnFactories(classId);
            // The factories of a parent go in front of those of the class. If the parent has A and
            // B and the class has C, the result is A, B, C, and `GetPreviewGenerator`, which
            // searches from the back, asks C first.
            all.insert(all.begin(), own.begin(), own.end());
        }
        return all;
    }

    KEntry* GetEntry(int index)
    {
        // The pointer leads into the vector, so don't use it after an entry is added or removed.
        return index >= 0 && size_t(index) < mEntries.size() ? &mEntries[size_t(index)] : nullptr;
    }

    KEntry TakeEntry(int index)
    {
        // The index must be valid, as it isn't checked here. The entry is moved out before the
        // erase, so that the caller can still destroy its objects.
        KEntry entry = std::move(mEntries[size_t(index)]);
        mEntries.erase(mEntries.begin() + index);
        return entry;
    }

    std::unordered_map<const KZemClassIdInfo*, KFactories> mFactories;
    std::vector<KEntry> mEntries;
};

KZemPreviewManager::KZemPreviewManager(KZemSdkManager&) : mPrivate(std::make_unique<KPrivate>()) {}

KZemPreviewManager::~KZemPreviewManager() = default;

// Factories.

bool KZemPreviewManager::RegisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory,
                                                         const kZemClassId& classId, int position)
{
    if (!factory) return false;
    KFactories& own = mPrivate->mFactories[classId.GetClassIdInfo()];
    const int count = int(own.size());
    if (position == eFirstPosition) position = 0;
    if (position == eLastPosition) position = count;
    // A position equal to the count is allowed and appends: with 2 factories, 0 to 2 are valid.
    if (position < 0 || position > count) return false;
    own.insert(own.begin() + position, factory);
    return true;
}

bool KZemPreviewManager::UnregisterPreviewGeneratorFactory(KZemPreviewGeneratorFactory* factory,
                                                           const kZemClassId& classId)
{
    KFactories& own = mPrivate->mFactories[classId.GetClassIdInfo()];
    const auto found = std::find(own.begin(), own.end(), factory);
    if (found == own.end()) return false;
    own.erase(found);
    return true;
}

int KZemPreviewManager::GetPreviewGeneratorFactoryCount(const kZemClassId& classId, bool recursive) const
{
    return int(mPrivate->GetFactories(classId, recursive).size());
}

KZemPreviewGeneratorFactory* KZemPreviewManager::GetPreviewGeneratorFactory(const kZemClassId& classId,
                                                                            int index, bool recursive) const
{
    // These constants refer to the nearest class that has factories, not to the combined list. If
    // the parent has A and the class has B and C, the first position gives B, although the
    // combined list starts with A.
    if (index == eFirstPosition || index == eLastPosition) {
        for (kZemClassId id = classId; id; id = recursive ? id.GetParent() : kZemClassId()) {
            const KFactories& own = mPrivate->GetOwnFactories(id);
            if (!own.empty()) return index == eFirstPosition ? own.front() : own.back();
        }
        return nullptr;
    }
    const KFactories all = mPrivate->GetFactories(classId, recursive);
    return index >= 0 && size_t(index) < all.size() ? all[size_t(index)] : nullptr;
}

KZemPreviewGenerator* KZemPreviewManager::GetPreviewGenerator(const KZemObject* object,
                                                              const KZemPreviewDescriptor& descriptor,
                                                              bool recursive) const
{
    if (!object) return nullptr;
    const KFactories all = mPrivate->GetFactories(object->GetClassId(), recursive);
    const auto found = std::find_if(all.rbegin(), all.rend(), [&](KZemPreviewGeneratorFactory* factory) {
        return factory->CanGeneratePreviewFor(object, descriptor);
    });
    // Only this one factory is asked to create the generator. If it returns null, no other factory
    // is tried.
    return found != all.rend() ? (*found)->CreatePreviewGenerator(object, descriptor) : nullptr;
}

// Previews.

int KZemPreviewManager::FindPreview(KZemPreviewGenerator* generator, const KZemObject* target,
                                    const KZemSwatchScene* swatchScene) const
{
    if (!generator || !target) return -1;
    const KPreviewKey previewKey(*generator, *target, swatchScene);
    for (int i = 0; const KEntry* entry = mPrivate->GetEntry(i); ++i) {
        KZemObject* settings = entry->mSettings.Get();
        // The key is compared first, so `Compare` runs only for entries with the same target
        // state, generator class and scene, whose preview and settings still exist.
        if (entry->mPreviewKey == previewKey && entry->mPreview.Get() && settings &&
            settings->Compare(generator))
            return i;
    }
    return -1;
}

int KZemPreviewManager::RegisterPreview(const KZemObject* target, KZemPreviewGenerator* generator,
                                        const KZemSwatchScene* swatchScene, KZemObject* preview)
{
    if (!target || !generator || !preview) return -1;
    // Remove the entries of destroyed previews. These previews can't be released any more, so their entries
    // would stay forever.
    for (int i = int(mPrivate->mEntries.size()) - 1; i >= 0; --i) {
        // Erasing an entry shifts only the later ones, which this backward loop has already
        // visited.
        const KEntry* entry = mPrivate->GetEntry(i);
        if (entry && !entry->mPreview.Get()) mPrivate->TakeEntry(i).DestroySettings();
    }
    // The clone gets no container, so whoever removes the entry has to call `DestroySettings`.
    mPrivate->mEntries.push_back(
        {{*generator, *target, swatchScene}, preview, generator->Clone(nullptr, KZemObject::eDeepClone)});
    return int(mPrivate->mEntries.size()) - 1;
}

bool KZemPreviewManager::RefPreview(int index)
{
    KEntry* entry = mPrivate->GetEntry(index);
    if (entry) ++entry->mRefCount;
    return entry != nullptr;
}

bool KZemPreviewManager::UnrefPreview(int index, KZemPreviewGenerator* generator)
{
    if (!generator || GetRefCount(index) < 1) return false;
    // With 2 references, the first call stops here with 1 left, and the second goes on to destroy
    // the preview.
    if (--mPrivate->GetEntry(index)->mRefCount > 0) return true;
    // Remove the entry first: while the generator destroys the preview, it can get or release other previews,
    // which changes the indices.
    const KEntry last = mPrivate->TakeEntry(index);
    // The preview can be gone already, for example with its document. The settings clone still has
    // to be destroyed then.
    if (KZemObject* preview = last.mPreview.Get()) generator->DestroyPreview(preview);
    last.DestroySettings();
    return true;
}

KZemObject* KZemPreviewManager::GetPreview(int index) const
{
    const KEntry* entry = mPrivate->GetEntry(index);
    return entry ? entry->mPreview.Get() : nullptr;
}

int KZemPreviewManager::GetPreviewId(const KZemObject* preview) const
{
    // Null must not be searched for: entries whose preview was destroyed also return null from
    // `GetPreview` and would match.
    for (int i = 0; preview && mPrivate->GetEntry(i); ++i) {
        if (GetPreview(i) == preview) return i;
    }
    return -1;
}

int KZemPreviewManager::GetRefCount(int index) const
{
    const KEntry* entry = mPrivate->GetEntry(index);
    return entry ? entry->mRefCount : 0;
}

}  // namespace zemsdk_vq_infra
