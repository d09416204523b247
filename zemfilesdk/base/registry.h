#pragma once

#include <cstdint>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/string_list.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/platform/registry.h"

namespace zemsdk_vq_infra {

/// A connection to the registry, which stores settings in a tree of keys. A connection has a root, such as
/// the settings of the current user, and at most one open key.
///
/// Most functions return whether they have succeeded. `GetLastError` returns the `platform::RegistryResult`
/// of the last operation. `platform/registry.h` describes how strings are stored.
class ZEMSDK_API KRegistryConnection {
public:
    KRegistryConnection() = default;
    KRegistryConnection(const KRegistryConnection&) = delete;
    KRegistryConnection& operator=(const KRegistryConnection&) = delete;

    /// Connects to a root of this computer's registry. `computer` must be null, because other computers
    /// aren't supported. On Windows, `view64` selects the keys that 64-bit programs see, instead of those
    /// that 32-bit programs see. On other systems, it has no effect.
    bool Connect(platform::RegistryRoot root, const char* computer, bool view64);

    /// Closes the current key, and opens an existing one. `access` is a combination of
    /// `platform::RegistryAccess` flags.
    bool OpenKey(const char* path, uint32_t access);
    /// Closes the current key, and creates a new one. If the key already exists, opens the existing key.
    /// `disposition` receives 1 for a new key, and 2 for an existing one. Fails unless `options` is 0 and
    /// `security` is null, because these parameters aren't supported.
    bool CreateKey(const char* path, const char* className, uint32_t options, uint32_t access,
                   const void* security, uint32_t* disposition);
    bool Close();
    void Reset();

    /// Reads a value of the open key as a number. The value can have any type, but at most four bytes.
    bool ReadDword(const char* name, uint32_t* value);
    /// Reads a value of the open key as a string, up to the first zero byte. The value can have at most 2,048
    /// bytes. If the function fails, `text` is unchanged.
    bool ReadString(const char* name, KString& text);
    /// Reads a value of the open key as a string, up to the first zero byte. `buffer` must have space for
    /// `size` bytes. It receives all bytes of the value, followed by zeros. The function fails if the value
    /// has more than `size` bytes. If it fails, `text` is empty.
    bool ReadLargeString(const char* name, KString& text, char* buffer, int size);
    /// Reads the type and the bytes of a value. `size` must contain the size of the buffer `data`, and
    /// receives the size of the value. If the buffer is too small, the function fails, but still sets `type`
    /// and `size`. If `data` is null, the function reads only the type and the size.
    bool ReadValue(const char* name, uint32_t* type, void* data, uint32_t* size);
    bool WriteDword(const char* name, uint32_t value);
    bool WriteString(const char* name, const char* text);
    bool WriteValue(const char* name, uint32_t type, const void* data, uint32_t size);

    /// `ReadKeyNames` appends the names of the open key's direct subkeys to `list`. `ReadValueNames` appends
    /// the names of the open key's values. Both functions return whether `list` contains any names
    /// afterwards. So if `list` wasn't empty before, they return true even if they fail.
    bool ReadKeyNames(KStringList& list);
    bool ReadValueNames(KStringList& list);

    uint32_t GetLastError() const { return mLastError; }
    const char* GetComputer() const { return mComputer; }
    /// Returns the name of the root, such as "HKEY_CURRENT_USER", or an empty string if there is no
    /// connection.
    const char* GetRootName() const { return mRootName; }
    const char* GetKeyPath() const { return mKeyPath; }
    /// Returns information about the key that `OpenKey` has opened, such as the number of its values.
    /// `CreateKey` and later changes don't update this information.
    const platform::RegistryKeyInfo& GetKeyInfo() const { return mKeyInfo; }

private:
    bool Finish(uint32_t result);
    /// Reads the bytes of a value into `data`. Fails if the value has more than `limit` bytes.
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

/// Reads and writes settings in a key of the registry, for the current user or for the whole machine. The
/// settings are grouped in sections: each section is a subkey with its own values.
class ZEMSDK_API KRegistry {
public:
    KRegistry() = default;
    KRegistry(const KRegistry&) = delete;
    KRegistry& operator=(const KRegistry&) = delete;

    /// Opens `key`, or its subkey `subKey` if `subKey` isn't empty. Both can be paths of several keys,
    /// separated by `\`. If the key doesn't exist, the function creates it if `create` is true, and fails if
    /// `create` is false. If `localMachine` is true, opens the settings of the whole machine instead of those
    /// of the current user. `view64` means the same as in `KRegistryConnection::Connect`.
    bool Connect(const char* key, const char* subKey, bool localMachine, bool create, bool view64);
    /// Sets whether `Connect` opens the key only for reading. This doesn't affect the `Write...` functions,
    /// because they open their section themselves.
    void ConnectReadOnly(bool readOnly) { mIsReadOnly = readOnly; }
    bool Close() { return mConnection.Close(); }

    /// `ReadInt`, `ReadFloat`, `ReadString` and `ReadLargeString` return `defaultValue` if the setting `name`
    /// doesn't exist or is too long.
    int ReadInt(const char* section, const char* name, int defaultValue);
    float ReadFloat(const char* section, const char* name, float defaultValue);
    /// Reads a string of up to 2,048 bytes, including the terminating zero, into `text`. Returns `text`.
    KString& ReadString(const char* section, const char* name, const char* defaultValue, KString& text);
    /// Reads a string of up to `bufferSize` bytes, including the terminating zero, into `text` and `buffer`.
    /// Returns `text`.
    KString& ReadLargeString(const char* section, const char* name, const char* defaultValue, char* buffer,
                             int bufferSize, KString& text);

    /// The `Write...` functions create the section if it doesn't exist.
    bool WriteInt(const char* section, const char* name, int value);
    bool WriteFloat(const char* section, const char* name, float value);
    bool WriteString(const char* section, const char* name, const char* text);

    /// `ReadKeyNames` appends the names of the sections to `list`. `ReadValueNames` appends the names of the
    /// values that aren't in a section. Both functions return whether `list` contains any names afterwards.
    /// So if `list` wasn't empty before, they return true even if they fail.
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
