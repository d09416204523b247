#include "zemfilesdk/zemioplugins/native/missing_originals_p.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/core/weak_pointer.h"

namespace zemsdk_vq_infra::native {

namespace {

struct KNote {
    KZemWeakPointer<KZemObject> mClone;
    KOriginalPlace mPlace;
};

/// By the clone's unique id. Hosts see nothing of it, and copies are no clones.
std::unordered_map<uint64_t, KNote> sNotes;
size_t sCleaningSize = 64;

void ForgetDestroyedClones()
{
    for (auto note = sNotes.begin(); note != sNotes.end();)
        note = note->second.mClone.Get() ? std::next(note) : sNotes.erase(note);
    sCleaningSize = std::max<size_t>(2 * sNotes.size(), 64);
}

std::string Join(const KOriginalPlace& place)
{
    constexpr char kSeparator = '\n';
    std::string text = std::string(place.mFileNames.Buffer()) + kSeparator + place.mObjectName.Buffer() +
                       kSeparator + std::to_string(place.mNamesake);
    for (const KString& name : place.mDocumentPath) text.append(1, kSeparator).append(name.Buffer());
    return text;
}

}  // namespace

void NoteMissingOriginal(KZemObject& clone, const KOriginalPlace& place)
{
    if (sNotes.size() >= sCleaningSize) ForgetDestroyedClones();
    sNotes[clone.GetUniqueID()] = {&clone, place};
}

const KOriginalPlace* FindMissingOriginal(const KZemObject& clone)
{
    if (sNotes.empty()) return nullptr;
    const auto note = sNotes.find(clone.GetUniqueID());
    return note != sNotes.end() ? &note->second.mPlace : nullptr;
}

const KZemObject* KMissingOriginals::Add(const KZemObject& clone, const KOriginalPlace& place)
{
    const std::string key = Join(place) + '\n' + clone.GetClassId().GetName();
    const auto [known, isNew] = mByPlace.try_emplace(key, nullptr);
    if (isNew) {
        KZemPlug* made = clone.GetZemSdkManager()->CreateClass(clone.GetClassId(), "");
        known->second = KZemCheckedCast<KZemObject>(made);
        if (made && !known->second) made->Destroy();
    }
    if (known->second) mByClone.emplace(&clone, known->second);
    return known->second;
}

void KMissingOriginals::Clear()
{
    for (const auto& [place, object] : mByPlace) {
        if (object) object->Destroy();
    }
    mByPlace.clear();
    mByClone.clear();
}

}  // namespace zemsdk_vq_infra::native
