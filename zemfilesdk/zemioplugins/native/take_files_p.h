#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {

/// Opens the files in which the takes of one scene lie. Many takes may name the same one, or the scene
/// itself; together they read little more than twice what the files hold.
class KTakeFiles {
public:
    /// False when the take has no file that can be opened. `scene` is the file that names it.
    bool Open(KZem& scene, const KString& name, KZem& takeFile);

private:
    bool HasRoomFor(const char* path);

    std::set<std::string> mKnown;
    /// What may still be read another time.
    uint64_t mRoom = 8 << 20;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
