#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;
class KZemScene;

namespace native {

/// The name by which such files mean the root node of a scene.
constexpr const char* kRootNodeKey = "Model::Scene";

/// What a read has made so far, in files that know objects by nothing but their names. The first object of a
/// name keeps it.
class ZEMSDK_API KObjectsByName {
public:
    /// An object may have several names. Nothing for null.
    void Add(const std::string& name, KZemObject* object);
    /// Takes the object out, under whatever names, before it is destroyed.
    void Remove(const KZemObject* object);
    void Clear();

    /// Null for an unknown name.
    KZemObject* Find(const std::string& name) const;
    bool Contains(const KZemObject* object) const { return mNames.count(object) != 0; }

private:
    std::unordered_map<std::string, KZemObject*> mObjects;
    std::unordered_multimap<const KZemObject*, std::string> mNames;
};

/// The node of the scene's camera switcher, or null where it has none, for the two names that files call it
/// by, unless the file itself has a switcher of that name. Nothing for any other name, and without a scene.
std::optional<KZemObject*> FindCameraSwitcher(const KZemScene* scene, std::string_view name,
                                              KZemObject* named);

}  // namespace native
}  // namespace zemsdk_vq_infra
