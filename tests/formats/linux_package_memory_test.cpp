// Tests that need /proc.

#include <filesystem>
#include <iterator>

#include "tests/attributes/manager_fixture.h"
#include "tests/formats/failing_allocation.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/asset_writer.h"

using namespace zemsdk_vq_infra;

using LinuxPackageMemory = ManagerFixture;

TEST_F(LinuxPackageMemory, WriterClosesPackageIfMemoryRunsOut)
{
    const TemporaryFolder folder;
    const std::string library = folder.Write("a.zem", "library");
    const std::string package = folder / "a.zpk";
    const ToleratedLeaks leaks;
    KZemAssetWriter writer(*manager);
    const auto countOpenFiles = [] {
        const std::filesystem::directory_iterator files("/proc/self/fd");
        return std::distance(begin(files), end(files));
    };
    // Let the first memory allocation fail, then the second and so on, until none fails.
    bool isWritten = false;
    for (int64_t failing = 1; !isWritten; ++failing) {
        const auto before = countOpenFiles();
        FailingAllocation::count = 0;
        FailingAllocation::index = failing;
        isWritten = writer.PackageReferenceLibrary(library.c_str(), package.c_str());
        FailingAllocation::index = 0;
        ASSERT_EQ(countOpenFiles(), before) << "failing allocation: " << failing;
    }
}
