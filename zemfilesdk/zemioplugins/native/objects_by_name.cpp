#include "zemfilesdk/zemioplugins/native/objects_by_name_p.h"

#include <algorithm>
#include <iterator>

#include "zemfilesdk/attributes/camera_switcher.h"
#include "zemfilesdk/scene/global_camera_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr std::string_view kSwitcherNames[] = {"Camera Switcher", "Model::Camera Switcher"};

}  // namespace

void KObjectsByName::Add(const std::string& name, KZemObject* object)
{
    if (object && mObjects.try_emplace(name, object).second) mNames.emplace(object, name);
}

void KObjectsByName::Remove(const KZemObject* object)
{
    const auto [first, last] = mNames.equal_range(object);
    for (auto entry = first; entry != last; ++entry) mObjects.erase(entry->second);
    mNames.erase(first, last);
}

void KObjectsByName::Clear()
{
    mObjects.clear();
    mNames.clear();
}

KZemObject* KObjectsByName::Find(const std::string& name) const
{
    const auto found = mObjects.find(name);
    return found != mObjects.end() ? found->second : nullptr;
}

std::optional<KZemObject*> FindCameraSwitcher(const KZemScene* scene, std::string_view name,
                                              KZemObject* named)
{
    const auto last = std::end(kSwitcherNames);
    if (!scene || std::find(std::begin(kSwitcherNames), last, name) == last) return std::nullopt;
    const KZemNode* node = KZemCheckedCast<KZemNode>(named);
    if (node && node->GetCameraSwitcher()) return named;
    const KZemCameraSwitcher* switcher = scene->GetGlobalCameraSettings().GetCameraSwitcher();
    return switcher ? switcher->GetNode() : nullptr;
}

}  // namespace zemsdk_vq_infra::native
