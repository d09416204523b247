#pragma once

#include "zemfilesdk/base/red_black_tree.h"
#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A class name and named values, each held as Base64 text so that the message can travel to another process.
///
/// Messages live on the heap. They end with `Destroy`, or with the emitter's `LogMessage`.
class ZEMSDK_API KZemMessage {
public:
    static KZemMessage* Create(const char* className);
    virtual void Destroy();

    /// Of the C++ class. What `Create` was given is the value "KZemMessageClass".
    virtual KString GetClassName() const;

    /// Whether this is the name that `Create` was given, or one of its parts between colons.
    bool IsClass(const char* name) const;

    // The first value of a name stays. Numbers travel as text, a double with six decimals.

    KZemMessage& Add(const char* name, const char* text);
    KZemMessage& Add(const char* name, int value);
    KZemMessage& Add(const char* name, double value);
    KZemMessage& Add(const char* name, bool value);
    KZemMessage& Add(const char* name, const void* data, int size);

    // False, and nothing is changed, when there is no value of the name.

    bool Get(const char* name, KString& text) const;
    bool Get(const char* name, int& value) const;
    bool Get(const char* name, double& value) const;
    bool Get(const char* name, bool& value) const;
    /// The caller releases the block with `ZemSdkFree`. A value that isn't Base64 has the size -1.
    bool Get(const char* name, void*& data, int& size) const;

protected:
    KZemMessage();
    explicit KZemMessage(const char* className);
    KZemMessage(const KZemMessage&) = default;
    KZemMessage& operator=(const KZemMessage&) = default;
    virtual ~KZemMessage();

    // To Base64 and back. A text takes its terminator along; numbers go as they lie in memory.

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
    /// Takes messages apart for a pipe, and rebuilds them.
    friend struct KZemMessageCodec;

    KMap<KString, KString> mValues;
};

}  // namespace zemsdk_vq_infra
