#include "zemfilesdk/platform/registry.h"

#include <algorithm>
#include <mutex>

#include "zemfilesdk/platform/files.h"
#include "zemfilesdk/platform/registry_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

std::mutex gFilesMutex;
auto& gUserFile = *new std::string;
auto& gMachineFile = *new std::string;

}  // namespace

void SetRegistryFile(RegistryRoot root, const std::string& name)
{
    const std::lock_guard<std::mutex> lock(gFilesMutex);
    (root == RegistryRoot::kLocalMachine ? gMachineFile : gUserFile) = NativePath(name);
}

std::string GetRegistryFile(RegistryRoot root)
{
    const std::lock_guard<std::mutex> lock(gFilesMutex);
    if (root == RegistryRoot::kLocalMachine) return gMachineFile;
    return root == RegistryRoot::kCurrentUser ? gUserFile : "";
}

std::string CleanRegistryPath(const std::string& path)
{
    std::string clean;
    for (size_t start = 0; start < path.size();) {
        const size_t end = std::min(path.find('\\', start), path.size());
        if (end > start) {
            if (!clean.empty()) clean += '\\';
            clean.append(path, start, end - start);
        }
        start = end + 1;
    }
    return clean;
}

}  // namespace zemsdk_vq_infra::platform
