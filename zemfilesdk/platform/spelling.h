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
    static constexpr size_t kMaxNameLength = 4096;

    /// The path of the only file that a name below the folder may mean, by its folders too. Empty when there
    /// is none, or several, and for a folder without its whole path.
    std::string Find(const std::string& folder, const std::string& name);

private:
    /// By what their names have in common with other spellings.
    using Entries = std::unordered_map<std::string, std::vector<std::string>>;
    struct KFolder;

    std::vector<KFolder> Enter(const std::vector<KFolder>& folders, const std::string& part);
    const Entries& List(const KFolder& folder);
    static std::shared_ptr<const Entries> Read(const KFolder& folder);

    // By the identities of the folders, to which names with links and ".." lead in many ways.
    std::unordered_map<std::string, std::shared_ptr<const Entries>> mFolders;
    std::unordered_map<std::string, std::string> mPaths;
};

}  // namespace zemsdk_vq_infra::platform
