#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/platform/registry.h"

namespace zemsdk_vq_infra {

/// A root of the registry and the key that is open below it.
///
/// Every operation answers whether it succeeded and leaves its result, a `platform::RegistryResult`, in
/// GetLastError. Texts are bytes, stored and read unchanged.
class ZEMSDK_API KRegistryConnection {
public:
    KRegistryConnection() = default;
    KRegistryConnection(const KRegistryConnection&) = delete;
    KRegistryConnection& operator=(const KRegistryConnection&) = delete;

    /// Only this computer, named by null, can be reached.
    bool Connect(platform::RegistryRoot root, const char* computer, bool view64);

    /// Both close the key that was open. `access` is made of `platform::RegistryAccess`.
    bool OpenKey(const char* path, uint32_t access);
    /// Opens the key when it exists already. `disposition` receives 1 for a new key and 2 for an old one.
    /// Options and security attributes don't exist here: anything but 0 and null is refused.
    bool CreateKey(const char* path, const char* className, uint32_t options, uint32_t access,
                   const void* security, uint32_t* disposition);
    bool Close();
    void Reset();

    /// Operations on the open key. Values are read whatever their type.
    bool ReadDword(const char* name, uint32_t* value);
    /// At most 2,048 bytes, up to the first NUL. On failure `text` stays as it was.
    bool ReadString(const char* name, KString& text);
    /// The same with as much as the buffer holds; it is filled with zeros first. On failure `text` is empty.
    bool ReadLargeString(const char* name, KString& text, char* buffer, int size);
    /// `size` is that of the buffer, and then of the value, also when that doesn't fit. Without a buffer only
    /// type and size are read.
    bool ReadValue(const char* name, uint32_t* type, void* data, uint32_t* size);
    bool WriteDword(const char* name, uint32_t value);
    bool WriteString(const char* name, const char* text);
    bool WriteValue(const char* name, uint32_t type, const void* data, uint32_t size);

    /// Append names to the list. True when the list then holds anything.
    bool ReadKeyNames(KStringList& list);
    bool ReadValueNames(KStringList& list);

    uint32_t GetLastError() const { return mLastError; }
    const char* GetComputer() const { return mComputer; }
    /// "HKEY_CURRENT_USER" and the like; empty while not connected.
    const char* GetRootName() const { return mRootName; }
    const char* GetKeyPath() const { return mKeyPath; }
    /// As it was when OpenKey opened the key.
    const platform::RegistryKeyInfo& GetKeyInfo() const { return mKeyInfo; }

private:
    bool Finish(uint32_t result);
    /// The value, when it has at most `limit` bytes.
    bool Read(const char* name, size_t limit, std::string& data);
    bool AddNames(KStringList& list, uint32_t result, const std::vector<std::string>& names);

    bool mIsConnected = false;
    platform::RegistryRoot mRoot = platform::RegistryRoot::kCurrentUser;
    platform::RegistryKey mKey;
    platform::RegistryKeyInfo mKeyInfo;
    KString mComputer;
    KString mRootName;
    KString mKeyPath;
    bool mView64 = false;
    uint32_t mLastError = 0;
};

/// Values under one key of the user or of the machine. A section is a key below that one.
class ZEMSDK_API KRegistry {
public:
    KRegistry() = default;
    KRegistry(const KRegistry&) = delete;
    KRegistry& operator=(const KRegistry&) = delete;

    /// Works on `key`, or on `subKey` below it when that isn't empty; keys are divided by '\'.
    bool Connect(const char* key, const char* subKey, bool localMachine, bool create, bool view64);
    /// Has the next Connect ask for reading only.
    void ConnectReadOnly(bool readOnly) { mIsReadOnly = readOnly; }
    bool Close() { return mConnection.Close(); }

    /// What is missing, or too long, reads as the default.
    int ReadInt(const char* section, const char* name, int defaultValue);
    float ReadFloat(const char* section, const char* name, float defaultValue);
    /// Texts of up to 2,048 bytes, NUL included.
    KString& ReadString(const char* section, const char* name, const char* defaultValue, KString& text);
    /// The same, up to the size of the buffer.
    KString& ReadLargeString(const char* section, const char* name, const char* defaultValue, char* buffer,
                             int bufferSize, KString& text);

    /// The section is made when it is missing.
    bool WriteInt(const char* section, const char* name, int value);
    bool WriteFloat(const char* section, const char* name, float value);
    bool WriteString(const char* section, const char* name, const char* text);

    /// Append what is directly below the key. True when the list then holds anything.
    bool ReadKeyNames(KStringList& list);
    bool ReadValueNames(KStringList& list);

private:
    KString FullKey() const;
    bool OpenSection(const char* section);
    bool MakeSection(const char* section);

    KString mKey;
    KString mSubKey;
    KRegistryConnection mConnection;
    bool mIsReadOnly = false;
};

}  // namespace zemsdk_vq_infra
