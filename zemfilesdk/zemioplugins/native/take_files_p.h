#pragma once

#include <cstdint>
#include <set>
#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KZem;

namespace native {

/// Opens the separate files that contain the takes of a scene.
///
/// Thousands of takes can refer to the same large file, and reading it for each of them would take too long.
/// So `Open` fails if files would be read again too often.
class KTakeFiles {
public:
    /// Uses `takeFile` to open the file `name`, to which the scene file `scene` refers. Returns false if the
    /// file can't be opened.
    bool Open(KZem& scene, const KString& name, KZem& takeFile);

private:
    bool ReserveRead(const char* path);

    std::set<std::string> mKnown;
    /// How many more bytes can be read from files that have already been opened once. Increases by the size
    /// of each new file.
    uint64_t mRereadableBytes = 8 << 20;
};

}  // namespace native
}  // namespace zemsdk_vq_infra
