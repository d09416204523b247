#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra::platform {

/// `ToWide` converts UTF-8 to UTF-16, and `ToUtf8` converts back. File names can contain unpaired
/// surrogates, which aren't valid UTF-16. `ToUtf8` converts each to three bytes, and `ToWide` restores it.
/// `ToWide` converts any other invalid byte to U+FFFD.
std::wstring ToWide(std::string_view text);
std::string ToUtf8(std::wstring_view text);

/// Returns the name of a file or folder as Windows functions expect it. Both separators are allowed. A name
/// whose absolute path is long gets the prefix `\\?\`, since Windows otherwise accepts only 260 characters. A
/// drive alone, such as `C:`, means its root folder.
/// Returns an empty string for an empty name, or if the name contains a null character.
std::wstring ToSystemPath(const std::string& name);

/// Converts a path from Windows to the form in which the library uses it: in UTF-8, with `/` as the separator
/// and without the prefix `\\?\` if the path has a drive or a server.
std::string FromSystemPath(std::wstring_view path);

/// Returns a path that a Windows function writes to a buffer. `read` calls this function, and receives the
/// buffer and its size. If the buffer is too small, the function has to return the size that it needs.
/// Returns an empty string if the function returns 0.
std::wstring ReadPath(const std::function<unsigned long(wchar_t* buffer, unsigned long size)>& read);

/// Returns the value of `errno` for an error code of `GetLastError`.
int ToErrno(unsigned long error);

/// Sets `errno` according to `GetLastError`, and returns false.
bool FailWithLastError();

/// Owns a Windows handle, and closes it in the destructor.
class ZEMSDK_API Handle {
public:
    /// `value` is a `HANDLE`. Both null and `INVALID_HANDLE_VALUE` mean that nothing is open.
    explicit Handle(void* value = nullptr) : mValue(value) {}
    ~Handle() { Reset(nullptr); }
    Handle(const Handle&) = delete;
    Handle& operator=(const Handle&) = delete;
    Handle(Handle&& other) noexcept : mValue(other.Release()) {}
    Handle& operator=(Handle&& other) noexcept
    {
        Reset(other.Release());
        return *this;
    }

    void* Get() const { return mValue; }
    bool IsOpen() const;
    /// Closes the handle, and takes `value` instead. Keeps the error of `GetLastError`.
    void Reset(void* value);
    void* Release();

private:
    void* mValue;
};

/// Returns another handle for the object of `value`, which is a `HANDLE`. Child processes don't inherit it.
/// The result isn't open on failure.
Handle Duplicate(void* value);

}  // namespace zemsdk_vq_infra::platform
