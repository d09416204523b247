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

/// The name of a scene's root node in files that identify objects by name.
constexpr const char* kRootNodeKey = "Model::Scene";

/// Finds objects by name while a file of version 5 or 6 is read. These files identify objects only by name.
/// If several objects have the same name, finds the one that was added first.
class ZEMSDK_API KObjectsByName {
public:
    /// Adds an object, unless there already is one with this name. An object can be added under several
    /// names. Does nothing if `object` is null.
    void Add(const std::string& name, KZemObject* object);
    /// Removes an object and all its names. Must be called before the object is destroyed.
    void Remove(const KZemObject* object);
    void Clear();

    /// Returns the object with this name, or null if there is none.
    KZemObject* Find(const std::string& name) const;
    bool Contains(const KZemObject* object) const { return mNames.count(object) != 0; }

private:
    std::unordered_map<std::string, KZemObject*> mObjects;
    std::unordered_multimap<const KZemObject*, std::string> mNames;
};

/// Finds the camera switcher to which a file refers by the name "Camera Switcher" or "Model::Camera
/// Switcher". `named` is the object with this name that was read from the file, or null.
///
/// Returns `named` if it is a node with a camera switcher. Otherwise returns the node of the scene's own
/// camera switcher, or null if there is none. Returns `std::nullopt` for all other names, and if `scene` is
/// null.
std::optional<KZemObject*> FindCameraSwitcher(const KZemScene* scene, std::string_view name,
                                              KZemObject* named);

}  // namespace native
}  // namespace zemsdk_vq_infra
