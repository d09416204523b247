#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/io/windows_names.h"

namespace zemsdk_vq_infra {

// <windows.h> defines `GetClassName` as a macro.
#pragma push_macro("GetClassName")
#undef GetClassName

/// A message with a class name and named values. The values are stored as Base64 text, so that messages can
/// be sent to another process.
///
/// Create messages with `Create`. To destroy a message, call `Destroy`, or send the message with
/// `KZemMessageEmitter::LogMessage`.
class ZEMSDK_API KZemMessage {
public:
    static KZemMessage* Create(const char* className);
    virtual void Destroy();

    /// Returns the name of the C++ class. The class name that was passed to `Create` is stored in the value
    /// "KZemMessageClass".
    ///
    /// <windows.h> defines `GetClassName` as a macro. Calls work nevertheless. But if a derived class
    /// overrides the function, write `#undef GetClassName` before the class.
    virtual KString GetClassName() const;
    ZEMSDK_WINDOWS_NAMES(GetClassName)

    /// Whether `name` is the class name that was passed to `Create`, or one of its parts between colons. For
    /// example, "KZemLogMsg:Warning" has the parts "KZemLogMsg" and "Warning".
    bool IsClass(const char* name) const;

    // Adding values. If the message already has a value with the same name, the existing value is kept.
    // Numbers are stored as text, doubles with six decimals.

    KZemMessage& Add(const char* name, const char* text);
    KZemMessage& Add(const char* name, int value);
    KZemMessage& Add(const char* name, double value);
    KZemMessage& Add(const char* name, bool value);
    KZemMessage& Add(const char* name, const void* data, int size);

    // Getting values. If there is no value with this name, the functions return false and change nothing.

    bool Get(const char* name, KString& text) const;
    bool Get(const char* name, int& value) const;
    bool Get(const char* name, double& value) const;
    bool Get(const char* name, bool& value) const;
    /// Gets a value as bytes. If the value isn't valid Base64, `size` becomes -1. In both cases, the caller
    /// frees `data` with `ZemSdkFree`.
    bool Get(const char* name, void*& data, int& size) const;

protected:
    KZemMessage();
    explicit KZemMessage(const char* className);
    KZemMessage(const KZemMessage&) = default;
    KZemMessage& operator=(const KZemMessage&) = default;
    virtual ~KZemMessage();

    // Conversion to and from Base64. Strings include their terminating null character. Numbers are encoded as
    // their bytes in memory.

    static KString Serialize(const char* text);
    static KString Serialize(const void* data, int size);
    static KString Serialize(int value);
    static KString Serialize(double value);
    static KString Serialize(bool value);
    static void Unserialize(const char* encoded, KString& text);
    static void Unserialize(const char* encoded, void*& data, int& size);
    static void Unserialize(const char* encoded, int& value);
    static void Unserialize(const char* encoded, double& value);
    static void Unserialize(const char* encoded, bool& value);

private:
    /// Reads and sets the values of messages that are sent through a pipe.
    friend struct KZemMessageCodec;

    KMap<KString, KString> mValues;
};

#pragma pop_macro("GetClassName")

}  // namespace zemsdk_vq_infra
