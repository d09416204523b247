#include "zemfilesdk/core/destroyed_objects_p.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <unordered_map>

#include "zemfilesdk/base/shared_state_p.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/ownership_rules_p.h"

namespace zemsdk_vq_infra {

namespace {

struct KTrackedObject {
    /// The value of `sCount` when an object at this address was last destroyed, or 0 if this never happened.
    uint64_t mDestroyedAt = 0;
    bool mIsAlive = true;
};

/// The materials and textures of all threads. Guarded by a mutex, because one thread can check the pointers
/// in its meshes while another one destroys its scene.
struct KTrackedObjects {
    std::unordered_map<const void*, KTrackedObject> mByAddress;
};

std::atomic<uint64_t> sCount{0};

/// Returns the tracked objects. They are never destroyed, because a host can destroy its SDK manager in the
/// destructor of a static object.
KTrackedObjects& GetTrackedObjects()
{
    static KTrackedObjects& notes = *new KTrackedObjects;
    return notes;
}

bool IsTracked(const KZemObject& object)
{
    const kZemClassId classId = object.GetClassId();
    return std::any_of(kZemTrackedClasses.begin(), kZemTrackedClasses.end(),
                       [&](const kZemClassId* noted) { return classId.Is(*noted); });
}

}  // namespace

uint64_t KZemDestroyedObjects::GetCount()
{
    return sCount.load(std::memory_order_relaxed);
}

void KZemDestroyedObjects::ClearPointers(void* pointers, int count, uint64_t seen, bool mayBeNewer)
{
    KTrackedObjects& notes = GetTrackedObjects();
    const KSharedStateLock lock(gSharedStateMutex);
    char* place = static_cast<char*>(pointers);
    for (int i = 0; i < count; ++i, place += sizeof(void*)) {
        const void* address = nullptr;
        std::memcpy(&address, place, sizeof(address));
        const auto found = notes.mByAddress.find(address);
        if (found != notes.mByAddress.end() && found->second.mDestroyedAt > seen &&
            !(mayBeNewer && found->second.mIsAlive)) {
            std::memset(place, 0, sizeof(void*));
        }
    }
}

// Adds the entry as soon as the object is constructed, so that `TrackDestroyed` doesn't need any memory.
void KZemDestroyedObjects::TrackConstructed(const KZemObject& object)
{
    if (!IsTracked(object)) return;
    KTrackedObjects& notes = GetTrackedObjects();
    const KSharedStateLock lock(gSharedStateMutex);
    notes.mByAddress[&object].mIsAlive = true;
}

void KZemDestroyedObjects::TrackDestroyed(const KZemObject& object)
{
    if (!IsTracked(object)) return;
    KTrackedObjects& notes = GetTrackedObjects();
    const KSharedStateLock lock(gSharedStateMutex);
    notes.mByAddress[&object] = {++sCount, false};
}

}  // namespace zemsdk_vq_infra
