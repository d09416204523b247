#include "zemfilesdk/zemioplugins/native/missing_originals_p.h"

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/sdk_manager.h"

namespace zemsdk_vq_infra::native {

namespace {

std::string Join(const KZemOriginalPlace& place)
{
    constexpr char kSeparator = '\n';
    std::string text = std::string(place.mFileNames.Buffer()) + kSeparator + place.mObjectName.Buffer() +
                       kSeparator + std::to_string(place.mNamesake);
    for (const KString& name : place.mDocumentPath) text.append(1, kSeparator).append(name.Buffer());
    return text;
}

}  // namespace

const KZemObject* KMissingOriginals::Add(const KZemObject& clone, const KZemOriginalPlace& place)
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
