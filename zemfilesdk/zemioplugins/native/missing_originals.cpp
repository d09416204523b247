/*
 * Keeps one placeholder for each text key, which joins an original's location with the clone's
 * class name. One map leads from a key to its placeholder, the other from a clone to the same
 * object. Several clones can share a placeholder, so `Clear` destroys through the first map only.
 */
#include "zemfilesdk/zemioplugins/native/missing_originals_p.h"

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra::native {

namespace {

std::string Join(const KZemOriginalLocation& location)
{
    constexpr char kSeparator = '\n';
    std::string text = std::string(location.mFileNames.Buffer()) + kSeparator +
                       location.mObjectName.Buffer() + kSeparator + std::to_string(location.mNamesake);
    for (const KString& name : location.mDocumentPath) text.append(1, kSeparator).append(name.Buffer());
    return text;
}

}  // namespace

const KZemObject* KMissingOriginals::Add(const KZemObject& clone, const KZemOriginalLocation& location)
{
    const std::string key = Join(location) + '\n' + clone.GetClassId().GetName();
    const auto [known, isNew] = mByLocation.try_emplace(key, nullptr);
    // If creation fails, the key stays in the map with null, so later clones with this key also
    // get null, without another attempt.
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
    for (const auto& [location, object] : mByLocation) {
        if (object) object->Destroy();
    }
    mByLocation.clear();
    mByClone.clear();
}

}  // namespace zemsdk_vq_infra::native
