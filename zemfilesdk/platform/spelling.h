#pragma once

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// Finds files by names in another spelling. Scenes come from systems that tell no letters by their case, and
/// from some that write an accent as a character of its own.
///
/// Each folder is read once, so one search serves all the names of a scene.
class ZEMSDK_API SpellingSearch {
public:
    /// Longer ones lead nowhere.
    static constexpr size_t kLongestName = 4096;

    /// The path of the only file that a name below the folder may mean, by its folders too. Empty when there
    /// is none, or several, and for a folder without its whole path.
    std::string Find(const std::string& folder, const std::string& name);

private:
    using Entries = std::unordered_map<std::string, std::vector<std::string>>;

    /// By what their names have in common with other spellings.
    const Entries& List(const std::string& folder);
    static std::shared_ptr<const Entries> Read(const std::string& folder);

    std::unordered_map<std::string, std::shared_ptr<const Entries>> mFolders;
};

}  // namespace zemsdk_vq_infra::platform
