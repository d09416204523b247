#pragma once

#include <map>
#include <set>
#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// The media files that a project holds, by the names that their records give them.
///
/// Names that differ only in case are two files. Programs that took them for one left the second record
/// without bytes, so a path is also found by a name in another case.
class KZemEmbeddedNames {
public:
    void Clear();

    /// `path` is where the file was extracted to, if it was.
    void Add(const char* name, const char* path = "");
    bool Has(const char* name) const { return mPaths.count(name) != 0; }
    /// Null for a file that wasn't extracted.
    const char* FindPath(const char* name) const;

    /// Whether a file was extracted to that path.
    bool IsTaken(const char* path) const { return mTakenPaths.count(path) != 0; }

private:
    /// Without regard to ASCII case first, so that names which differ in nothing else are neighbours.
    struct Order {
        bool operator()(const std::string& a, const std::string& b) const
        {
            const int order = KCompareNoCase(a.c_str(), b.c_str());
            return order ? order < 0 : a < b;
        }
    };
    /// Some file systems take paths that differ only in case for the same.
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
