#include "zemfilesdk/platform/registry.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "zemfilesdk/platform/registry_p.h"
#include "zemfilesdk/platform/windows/system_p.h"

#include "zemfilesdk/platform/windows/api_p.h"

namespace zemsdk_vq_infra::platform {

namespace {

/// Contains a key for each name that `SetRegistryFile` has set.
constexpr char kOwnRegistries[] = "Software\\zemfilesdk\\Registries\\";

HKEY GetPredefinedKey(RegistryRoot root)
{
    switch (root) {
        case RegistryRoot::kClassesRoot:
            return HKEY_CLASSES_ROOT;
        case RegistryRoot::kCurrentUser:
            return HKEY_CURRENT_USER;
        case RegistryRoot::kLocalMachine:
            return HKEY_LOCAL_MACHINE;
        case RegistryRoot::kUsers:
            return HKEY_USERS;
        case RegistryRoot::kPerformanceData:
            return HKEY_PERFORMANCE_DATA;
        case RegistryRoot::kCurrentConfig:
            return HKEY_CURRENT_CONFIG;
        case RegistryRoot::kDynData:
            return HKEY_DYN_DATA;
    }
    return nullptr;
}

RegistryResult ToResult(LSTATUS status)
{
    return static_cast<RegistryResult>(status);
}

/// Converts the name of a key or value to UTF-16. Returns false if the name contains a null character, since
/// Windows would ignore the rest of the name.
bool ConvertName(const std::string& name, std::wstring& wide)
{
    wide = ToWide(name);
    return wide.find(L'\0') == std::wstring::npos;
}

/// Determines where Windows stores the key `path` of `root`: in `keyPath`, a path relative to the predefined
/// key `keyRoot`. Returns false if the path isn't valid.
bool FindKey(RegistryRoot root, const std::string& path, HKEY& keyRoot, std::wstring& keyPath)
{
    const std::string own = GetRegistryFile(root);
    keyRoot = own.empty() ? GetPredefinedKey(root) : HKEY_CURRENT_USER;
    return ConvertName(CleanRegistryPath(own.empty() ? path : kOwnRegistries + own + '\\' + path), keyPath);
}

bool IsText(uint32_t type)
{
    return type == REG_SZ || type == REG_EXPAND_SZ || type == REG_MULTI_SZ;
}

/// Lists the names of subkeys or values. `enumerate` is `RegEnumKeyExW` or `RegEnumValueW`, and `maxLength`
/// is the maximum length of a name.
template <class Enumerate>
RegistryResult ListNames(HKEY key, Enumerate enumerate, size_t maxLength, std::vector<std::string>& names)
{
    std::wstring name(maxLength + 1, L'\0');
    for (DWORD i = 0;; ++i) {
        auto length = static_cast<DWORD>(name.size());
        const LSTATUS status = enumerate(key, i, name.data(), &length, nullptr, nullptr, nullptr, nullptr);
        if (status == ERROR_NO_MORE_ITEMS) return kRegistrySuccess;
        if (status != ERROR_SUCCESS) return ToResult(status);
        names.push_back(ToUtf8(std::wstring_view(name).substr(0, length)));
    }
}

}  // namespace

struct RegistryKey::State {
    explicit State(HKEY openKey) : key(openKey) {}
    ~State() { RegCloseKey(key); }
    State(const State&) = delete;
    State& operator=(const State&) = delete;

    const HKEY key;
};

bool RegistryKey::IsOpen() const
{
    return mState != nullptr;
}

void RegistryKey::Close()
{
    mState.reset();
}

RegistryResult RegistryKey::Open(RegistryRoot root, const std::string& path, uint32_t access)
{
    Close();
    HKEY keyRoot = nullptr, key = nullptr;
    std::wstring keyPath;
    if (!FindKey(root, path, keyRoot, keyPath)) return kRegistryInvalidParameter;
    const LSTATUS status = RegOpenKeyExW(keyRoot, keyPath.c_str(), 0, access, &key);
    if (status == ERROR_SUCCESS) mState = std::make_shared<State>(key);
    return ToResult(status);
}

RegistryResult RegistryKey::Create(RegistryRoot root, const std::string& path, const std::string& className,
                                   uint32_t access, bool* created)
{
    Close();
    if (created != nullptr) *created = false;
    HKEY keyRoot = nullptr, key = nullptr;
    std::wstring keyPath, keyClass;
    if (!FindKey(root, path, keyRoot, keyPath) || !ConvertName(className, keyClass)) {
        return kRegistryInvalidParameter;
    }
    DWORD disposition = 0;
    const LSTATUS status = RegCreateKeyExW(keyRoot, keyPath.c_str(), 0, keyClass.data(),
                                           REG_OPTION_NON_VOLATILE, access, nullptr, &key, &disposition);
    if (status != ERROR_SUCCESS) return ToResult(status);
    mState = std::make_shared<State>(key);
    if (created != nullptr) *created = disposition == REG_CREATED_NEW_KEY;
    return kRegistrySuccess;
}

RegistryResult RegistryKey::Read(const std::string& name, uint32_t& type, std::string& data) const
{
    if (!IsOpen()) return kRegistryInvalidHandle;
    std::wstring wideName;
    if (!ConvertName(name, wideName)) return kRegistryInvalidParameter;
    constexpr size_t kFirstSize = 1024;
    std::string bytes(kFirstSize, '\0');
    DWORD found = 0;
    while (true) {
        auto size = static_cast<DWORD>(bytes.size());
        const LSTATUS status = RegQueryValueExW(mState->key, wideName.c_str(), nullptr, &found,
                                                reinterpret_cast<BYTE*>(bytes.data()), &size);
        if (status != ERROR_SUCCESS && status != ERROR_MORE_DATA) return ToResult(status);
        // Double the size, because Windows doesn't report the size of performance data.
        bytes.resize(status == ERROR_SUCCESS ? size : std::max<size_t>(size, 2 * bytes.size()));
        if (status == ERROR_SUCCESS) break;
    }
    if (IsText(found)) {
        std::wstring text(bytes.size() / sizeof(wchar_t), L'\0');
        std::memcpy(text.data(), bytes.data(), text.size() * sizeof(wchar_t));
        bytes = ToUtf8(text);
    }
    type = found;
    data = std::move(bytes);
    return kRegistrySuccess;
}

RegistryResult RegistryKey::Write(const std::string& name, uint32_t type, const std::string& data)
{
    if (!IsOpen()) return kRegistryInvalidHandle;
    std::wstring wideName, text;
    if (!ConvertName(name, wideName)) return kRegistryInvalidParameter;
    const void* bytes = data.data();
    size_t size = data.size();
    if (IsText(type)) {
        text = ToWide(data);
        bytes = text.data();
        size = text.size() * sizeof(wchar_t);
    }
    if (size > std::numeric_limits<DWORD>::max()) return kRegistryInvalidParameter;
    return ToResult(RegSetValueExW(mState->key, wideName.c_str(), 0, type, static_cast<const BYTE*>(bytes),
                                   static_cast<DWORD>(size)));
}

RegistryResult RegistryKey::ListKeys(std::vector<std::string>& names) const
{
    constexpr size_t kMaxLength = 255;
    names.clear();
    return IsOpen() ? ListNames(mState->key, RegEnumKeyExW, kMaxLength, names) : kRegistryInvalidHandle;
}

RegistryResult RegistryKey::ListValues(std::vector<std::string>& names) const
{
    constexpr size_t kMaxLength = 16383;
    names.clear();
    return IsOpen() ? ListNames(mState->key, RegEnumValueW, kMaxLength, names) : kRegistryInvalidHandle;
}

RegistryResult RegistryKey::GetInfo(RegistryKeyInfo& info) const
{
    info = RegistryKeyInfo();
    if (!IsOpen()) return kRegistryInvalidHandle;
    wchar_t className[2048];
    DWORD classLength = std::size(className);
    DWORD keyCount = 0, longestKey = 0, longestClass = 0, valueCount = 0, longestValue = 0, longestData = 0;
    FILETIME time{};
    const LSTATUS status =
        RegQueryInfoKeyW(mState->key, className, &classLength, nullptr, &keyCount, &longestKey, &longestClass,
                         &valueCount, &longestValue, &longestData, nullptr, &time);
    if (status != ERROR_SUCCESS) return ToResult(status);
    info.className = ToUtf8({className, classLength});
    info.keyCount = keyCount;
    info.valueCount = valueCount;
    info.longestKeyName = longestKey;
    info.longestClassName = longestClass;
    info.longestValueName = longestValue;
    info.longestValueData = longestData;
    info.lastWrite = static_cast<int64_t>(time.dwHighDateTime) << 32 | time.dwLowDateTime;
    return kRegistrySuccess;
}

}  // namespace zemsdk_vq_infra::platform
