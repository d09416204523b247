#include <cstdint>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <new>
#include <string>

#include "tests/attributes/manager_fixture.h"
#include "tests/formats/failing_allocation.h"
#include "tests/system/environment.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/asset_writer.h"
#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/machine.h"
#include "zemfilesdk/platform/pipe.h"

using namespace zemsdk_vq_infra;
using namespace zemsdk_vq_infra::platform;

using OpenFiles = ManagerFixture;

TEST_F(OpenFiles, AreClosedWhenMemoryRunsOut)
{
    const TemporaryFolder folder;
    const std::string full = folder / "full";
    // The path of this file is too long for the address of a socket, so `Connect` opens its folder.
    const EnvironmentVariable runtime("XDG_RUNTIME_DIR", folder.Path());
    std::ofstream(GetPrivateFolder(folder.Path()) + "pipe." + std::string(150, '1') + ".0");

    const std::string library = folder.Write("a.zem", "library");
    const std::string package = folder / "a.zpk";
    KZemAssetWriter writer(*manager);

    const struct {
        const char* name;
        std::function<void()> call;
    } cases[] = {
        {"DeleteFolder", [&] { DeleteFolder(full, true); }},
        {"GetFreeMemory", [] { GetFreeMemory(); }},
        {"Pipe::Connect", [] { Pipe().Connect("pipe"); }},
        {"PackageReferenceLibrary",
         [&] {
             const ToleratedLeaks leaks;
             writer.PackageReferenceLibrary(library.c_str(), package.c_str());
         }},
    };
    const auto countOpenFiles = [] {
        const std::filesystem::directory_iterator files("/proc/self/fd");
        return std::distance(begin(files), end(files));
    };
    for (const auto& c : cases) {
        const auto before = countOpenFiles();
        // Let the first memory allocation fail, then the second and so on, until none fails.
        bool hasFailed = true;
        for (int64_t index = 1; hasFailed; ++index) {
            std::filesystem::create_directories(full + "/subfolder");
            std::ofstream(full + "/subfolder/file");
            FailingAllocation::count = 0;
            FailingAllocation::index = index;
            try {
                c.call();
            } catch (const std::bad_alloc&) {
            }
            FailingAllocation::index = 0;
            hasFailed = FailingAllocation::count >= index;
            ASSERT_EQ(countOpenFiles(), before) << c.name << ", allocation " << index;
        }
    }
}
