#include "zemfilesdk/base/registry.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/platform/machine.h"

namespace zemsdk_vq_infra {

using namespace platform;

namespace {

constexpr size_t kMaxStringLength = 2048;
constexpr size_t kMaxClassNameLength = 2047;

const char* NameOfRoot(RegistryRoot root)
{
    switch (root) {
        case RegistryRoot::kClassesRoot:
            return "HKEY_CLASSES_ROOT";
        case RegistryRoot::kCurrentUser:
            return "HKEY_CURRENT_USER";
        case RegistryRoot::kLocalMachine:
            return "HKEY_LOCAL_MACHINE";
        case RegistryRoot::kUsers:
            return "HKEY_USERS";
        case RegistryRoot::kPerformanceData:
            return "HKEY_PERFORMANCE_DATA";
        case RegistryRoot::kCurrentConfig:
            return "HKEY_CURRENT_CONFIG";
        case RegistryRoot::kDynData:
            return "HKEY_DYN_DATA";
    }
    return "Unknown";
}

}  // namespace

bool KRegistryConnection::Finish(uint32_t result)
{
    mLastError = result;
    return result == kRegistrySuccess;
}

bool KRegistryConnection::Connect(RegistryRoot root, const char* computer, bool view64)
{
    mView64 = view64;
    if (computer) return Finish(kRegistryInvalidHandle);
    mRoot = root;
    mIsConnected = true;
    mComputer = GetHostName().c_str();
    mRootName = NameOfRoot(root);
    return Finish(kRegistrySuccess);
}

bool KRegistryConnection::OpenKey(const char* path, uint32_t access)
{
    mKey.Close();
    if (!path) return Finish(kRegistryInvalidParameter);
    if (!mIsConnected) return Finish(kRegistryInvalidHandle);
    if (!Finish(mKey.Open(mRoot, path, access | (mView64 ? kRegistryView64 : kRegistryView32)))) return false;
    mKeyPath = path;
    RegistryKeyInfo info;
    // `GetInfo` fails if the key is open only for writing. The key can still be used, so `OpenKey` succeeds.
    if (Finish(mKey.GetInfo(info))) {
        mKeyInfo = info;
        mKeyInfo.className.resize(std::min(info.className.size(), kMaxClassNameLength));
    }
    return true;
}

bool KRegistryConnection::CreateKey(const char* path, const char* className, uint32_t options,
                                    uint32_t access, const void* security, uint32_t* disposition)
{
    enum Disposition { kNewKey = 1, kOldKey = 2 };
    if (!path || options != 0 || security) return Finish(kRegistryInvalidParameter);
    mKey.Close();
    if (!mIsConnected) return Finish(kRegistryInvalidHandle);
    bool isNew = false;
    access |= kRegistryWrite | (mView64 ? kRegistryView64 : kRegistryView32);
    if (!Finish(mKey.Create(mRoot, path, className ? className : "", access, &isNew))) return false;
    if (disposition) *disposition = isNew ? kNewKey : kOldKey;
    mKeyPath = path;
    return true;
}

bool KRegistryConnection::Close()
{
    Reset();
    return true;
}

void KRegistryConnection::Reset()
{
    mIsConnected = false;
    mKey.Close();
    mKeyInfo = RegistryKeyInfo();
    mComputer.Empty();
    mRootName.Empty();
    mKeyPath.Empty();
    mView64 = false;
    mLastError = kRegistrySuccess;
}

bool KRegistryConnection::Read(const char* name, size_t limit, std::string& data)
{
    if (!name) return Finish(kRegistryInvalidParameter);
    uint32_t type = 0;
    if (!Finish(mKey.Read(name, type, data))) return false;
    return data.size() <= limit || Finish(kRegistryMoreData);
}

bool KRegistryConnection::ReadDword(const char* name, uint32_t* value)
{
    std::string data;
    if (!value) return Finish(kRegistryInvalidParameter);
    if (!Read(name, sizeof *value, data)) return false;
    *value = 0;
    std::memcpy(value, data.data(), data.size());
    return true;
}

bool KRegistryConnection::ReadString(const char* name, KString& text)
{
    std::string data;
    if (!Read(name, kMaxStringLength, data)) return false;
    text = data.c_str();
    return true;
}

bool KRegistryConnection::ReadLargeString(const char* name, KString& text, char* buffer, int size)
{
    text.Empty();
    if (!buffer || size <= 0) return Finish(kRegistryInvalidParameter);
    std::memset(buffer, 0, size_t(size));
    std::string data;
    if (!Read(name, size_t(size), data)) return false;
    std::memcpy(buffer, data.data(), data.size());
    text = data.c_str();
    return true;
}

bool KRegistryConnection::ReadValue(const char* name, uint32_t* type, void* data, uint32_t* size)
{
    if (!name || (data && !size)) return Finish(kRegistryInvalidParameter);
    uint32_t found = 0;
    std::string bytes;
    if (!Finish(mKey.Read(name, found, bytes))) return false;
    if (type) *type = found;
    const uint32_t room = size ? *size : 0;
    if (size) *size = uint32_t(bytes.size());
    if (!data) return true;
    if (bytes.size() > room) return Finish(kRegistryMoreData);
    std::memcpy(data, bytes.data(), bytes.size());
    return true;
}

bool KRegistryConnection::WriteDword(const char* name, uint32_t value)
{
    return WriteValue(name, kRegistryNumber, &value, sizeof value);
}

bool KRegistryConnection::WriteString(const char* name, const char* text)
{
    return WriteValue(name, kRegistryText, text, text ? uint32_t(std::strlen(text) + 1) : 0);
}

bool KRegistryConnection::WriteValue(const char* name, uint32_t type, const void* data, uint32_t size)
{
    if (!name || !data) return Finish(kRegistryInvalidParameter);
    return Finish(mKey.Write(name, type, std::string(static_cast<const char*>(data), size)));
}

bool KRegistryConnection::AddNames(KStringList& list, uint32_t result, const std::vector<std::string>& names)
{
    Finish(result);
    for (const std::string& name : names) list.Add(name.c_str());
    return list.GetCount() > 0;
}

bool KRegistryConnection::ReadKeyNames(KStringList& list)
{
    std::vector<std::string> names;
    const uint32_t result = mKey.ListKeys(names);
    return AddNames(list, result, names);
}

bool KRegistryConnection::ReadValueNames(KStringList& list)
{
    std::vector<std::string> names;
    const uint32_t result = mKey.ListValues(names);
    return AddNames(list, result, names);
}

KString KRegistry::FullKey() const
{
    return mSubKey.IsEmpty() ? mKey : mKey + "\\" + mSubKey;
}

bool KRegistry::Connect(const char* key, const char* subKey, bool localMachine, bool create, bool view64)
{
    mKey = key;
    mSubKey = subKey;
    const RegistryRoot root = localMachine ? RegistryRoot::kLocalMachine : RegistryRoot::kCurrentUser;
    if (!mConnection.Connect(root, nullptr, view64)) return false;
    const uint32_t access = mIsReadOnly ? kRegistryRead : kRegistryAllAccess;
    return create ? mConnection.CreateKey(FullKey(), nullptr, 0, access, nullptr, nullptr)
                  : mConnection.OpenKey(FullKey(), access);
}

bool KRegistry::OpenSection(const char* section)
{
    return mConnection.OpenKey(FullKey() + "\\" + section, kRegistryRead);
}

bool KRegistry::MakeSection(const char* section)
{
    const KString key = FullKey() + "\\" + section;
    return mConnection.OpenKey(key, kRegistryWrite) ||
           mConnection.CreateKey(key, nullptr, 0, kRegistryAllAccess, nullptr, nullptr);
}

int KRegistry::ReadInt(const char* section, const char* name, int defaultValue)
{
    uint32_t value = 0;
    return OpenSection(section) && mConnection.ReadDword(name, &value) ? int(value) : defaultValue;
}

float KRegistry::ReadFloat(const char* section, const char* name, float defaultValue)
{
    uint32_t bits = 0;
    if (!OpenSection(section) || !mConnection.ReadDword(name, &bits)) return defaultValue;
    float value = 0;
    std::memcpy(&value, &bits, sizeof value);
    return value;
}

KString& KRegistry::ReadString(const char* section, const char* name, const char* defaultValue, KString& text)
{
    if (!OpenSection(section) || !mConnection.ReadString(name, text)) text = defaultValue;
    return text;
}

KString& KRegistry::ReadLargeString(const char* section, const char* name, const char* defaultValue,
                                    char* buffer, int bufferSize, KString& text)
{
    const KString fallback(defaultValue);  // `defaultValue` can point into `text`, which is cleared below.
    if (!OpenSection(section) || !mConnection.ReadLargeString(name, text, buffer, bufferSize))
        text = fallback;
    return text;
}

bool KRegistry::WriteInt(const char* section, const char* name, int value)
{
    return MakeSection(section) && mConnection.WriteDword(name, uint32_t(value));
}

bool KRegistry::WriteFloat(const char* section, const char* name, float value)
{
    uint32_t bits = 0;
    std::memcpy(&bits, &value, sizeof bits);
    return MakeSection(section) && mConnection.WriteDword(name, bits);
}

bool KRegistry::WriteString(const char* section, const char* name, const char* text)
{
    return text && MakeSection(section) && mConnection.WriteString(name, text);
}

bool KRegistry::ReadKeyNames(KStringList& list)
{
    return mConnection.OpenKey(FullKey(), kRegistryRead) ? mConnection.ReadKeyNames(list)
                                                         : list.GetCount() > 0;
}

bool KRegistry::ReadValueNames(KStringList& list)
{
    return mConnection.OpenKey(FullKey(), kRegistryRead) ? mConnection.ReadValueNames(list)
                                                         : list.GetCount() > 0;
}

}  // namespace zemsdk_vq_infra
