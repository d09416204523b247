#pragma once

#include <map>
#include <set>
#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// The names of the media that are embedded in a scene file, and the paths to which they were extracted.
///
/// Names that differ only in case belong to different files. But some programs treated such files as one, and
/// wrote a record without content for the second name. So `FindPath` ignores the case if no name matches
/// exactly.
class KZemEmbeddedNames {
public:
    void Clear();

    /// Adds the media file `name`. `path` is the path to which it was extracted, or empty if it wasn't
    /// extracted.
    void Add(const char* name, const char* path = "");
    bool Has(const char* name) const { return mPaths.count(name) != 0; }
    /// Returns the path to which the media file `name` was extracted, or null if it wasn't extracted.
    const char* FindPath(const char* name) const;

    /// Whether a media file was extracted to `path`.
    bool IsTaken(const char* path) const { return mTakenPaths.count(path) != 0; }

private:
    /// Sorts names that differ only in case next to each other, so that `FindPath` can find them.
    struct Order {
        bool operator()(const std::string& a, const std::string& b) const
        {
            const int order = KCompareNoCase(a.c_str(), b.c_str());
            return order ? order < 0 : a < b;
        }
    };
    /// Treats paths that differ only in case as equal, because some file systems do the same.
    struct PathOrder {
        bool operator()(const std::string& a, const std::string& b) const
        {
            return KCompareNoCase(a.c_str(), b.c_str()) < 0;
        }
    };

    std::map<std::string, std::string, Order> mPaths;
    std::set<std::string, PathOrder> mTakenPaths;
};

}  // namespace zemsdk_vq_infra
