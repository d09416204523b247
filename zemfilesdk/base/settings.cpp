#include "zemfilesdk/base/settings.h"

#include <algorithm>
#include <climits>
#include <vector>

#include "zemfilesdk/base/config_file.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/registry.h"
#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kToolTipsKey[] = "Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\Advanced";
constexpr char kToolTipsValue[] = "ShowInfoTip";

bool sIsPortListRead = false;
bool sHasPortList = false;
auto& sPortList = *new std::vector<int>;
bool sToolTipsEnabled = false;

std::vector<int> GetPorts()
{
    return sHasPortList ? sPortList : platform::GetSerialPorts();
}

void ReadPortList()
{
    static constexpr char kSection[] = "Serial Ports";
    static constexpr char kKey[] = "AvailablePorts";
    static constexpr char kAskSystem[] = "Test";
    KConfigFile file("@Application.txt", false);
    file.GetOrSet(kSection, kKey, kAskSystem, "Available option \"Test\" or list (ex: 1,3,4)");
    const KString ports = file.Get(kSection, kKey, kAskSystem);
    sHasPortList = ports.CompareNoCase(kAskSystem) != 0;
    for (int i = 0; sHasPortList && i < ports.GetTokenCount(","); ++i) {
        const int64_t port = ParseInt64(ports.GetToken(i, ","));
        sPortList.push_back(int(std::clamp<int64_t>(port, INT_MIN, INT_MAX)));
    }
    std::sort(sPortList.begin(), sPortList.end());
    sIsPortListRead = true;
}

}  // namespace

int KLib_GetSerialDeviceCount()
{
    if (!sIsPortListRead) ReadPortList();
    return int(GetPorts().size());
}

int KLib_GetSerialDevicePortNumber(int index)
{
    const std::vector<int> ports = GetPorts();
    return index >= 0 && size_t(index) < ports.size() ? ports[size_t(index)] : -1;
}

bool KLib_GetToolTipsEnabled(bool& enabled)
{
    KRegistryConnection registry;
    uint32_t value = 0;
    if (!registry.Connect(platform::RegistryRoot::kCurrentUser, nullptr, false) ||
        !registry.OpenKey(kToolTipsKey, platform::kRegistryRead) ||
        !registry.ReadDword(kToolTipsValue, &value)) {
        return false;
    }
    enabled = sToolTipsEnabled = value != 0;
    return true;
}

bool KLib_SetToolTipsEnabled(bool enabled)
{
    KRegistryConnection registry;
    return sToolTipsEnabled && registry.Connect(platform::RegistryRoot::kCurrentUser, nullptr, false) &&
           registry.OpenKey(kToolTipsKey, platform::kRegistryWrite) &&
           registry.WriteDword(kToolTipsValue, enabled);
}

}  // namespace zemsdk_vq_infra
