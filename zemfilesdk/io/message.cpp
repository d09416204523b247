#include "zemfilesdk/io/message.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <new>
#include <string>

#include "zemfilesdk/base/base64.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/number_text.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kClassValue[] = "KZemMessageClass";

/// Decodes Base64 text. If the text isn't valid, returns false and leaves `bytes` empty.
bool Decode(const char* encoded, std::string& bytes)
{
    bytes.assign(encoded ? std::strlen(encoded) : 0, '\0');
    const int room = static_cast<int>(std::min<size_t>(bytes.size(), INT_MAX));
    const int count = KZemBase64Decoder::Decode(encoded, bytes.data(), room);
    bytes.resize(static_cast<size_t>(std::max(count, 0)));
    return count >= 0;
}

/// Decodes a number from Base64 text. Missing bytes count as 0.
template <typename T>
T DecodeAs(const char* encoded)
{
    std::string bytes;
    Decode(encoded, bytes);
    bytes.resize(sizeof(T));
    T value;
    std::memcpy(&value, bytes.data(), sizeof value);
    return value;
}

}  // namespace

KZemMessage::KZemMessage() = default;

KZemMessage::KZemMessage(const char* className)
{
    Add(kClassValue, className);
}

KZemMessage::~KZemMessage() = default;

KZemMessage* KZemMessage::Create(const char* className)
{
    return new KZemMessage(className);
}

void KZemMessage::Destroy()
{
    delete this;
}

KString KZemMessage::GetClassName() const
{
    return "KZemMessage";
}

bool KZemMessage::IsClass(const char* name) const
{
    KString className;
    if (!Get(kClassValue, className)) return false;
    if (className == name) return true;
    const std::string_view wanted = name ? name : "";
    std::string_view rest = className.Buffer();
    for (size_t colon; (colon = rest.find(':')) != rest.npos; rest.remove_prefix(colon + 1)) {
        if (rest.substr(0, colon) == wanted) return true;
    }
    return rest == wanted;
}

KZemMessage& KZemMessage::Add(const char* name, const char* text)
{
    mValues.Insert(name, Serialize(text));
    return *this;
}

KZemMessage& KZemMessage::Add(const char* name, int value)
{
    return Add(name, std::to_string(value).c_str());
}

KZemMessage& KZemMessage::Add(const char* name, double value)
{
    return Add(name, FormatFixed(value).c_str());
}

KZemMessage& KZemMessage::Add(const char* name, bool value)
{
    return Add(name, value ? "true" : "false");
}

KZemMessage& KZemMessage::Add(const char* name, const void* data, int size)
{
    mValues.Insert(name, Serialize(data, size));
    return *this;
}

bool KZemMessage::Get(const char* name, KString& text) const
{
    const auto* record = mValues.Find(name);
    if (record) Unserialize(record->GetValue(), text);
    return record != nullptr;
}

bool KZemMessage::Get(const char* name, int& value) const
{
    KString text;
    if (!Get(name, text)) return false;
    value = static_cast<int>(std::clamp<int64_t>(ParseInt64(text), INT_MIN, INT_MAX));
    return true;
}

bool KZemMessage::Get(const char* name, double& value) const
{
    KString text;
    if (!Get(name, text)) return false;
    value = ParseDouble(text);
    return true;
}

bool KZemMessage::Get(const char* name, bool& value) const
{
    KString text;
    if (!Get(name, text)) return false;
    value = text == "true";
    return true;
}

bool KZemMessage::Get(const char* name, void*& data, int& size) const
{
    const auto* record = mValues.Find(name);
    if (record) Unserialize(record->GetValue(), data, size);
    return record != nullptr;
}

KString KZemMessage::Serialize(const char* text)
{
    if (!text) text = "";
    return Serialize(text, static_cast<int>(std::min<size_t>(std::strlen(text) + 1, INT_MAX)));
}

KString KZemMessage::Serialize(const void* data, int size)
{
    KString encoded;
    KZemBase64Encoder::Encode(data, size, encoded);
    return encoded;
}

KString KZemMessage::Serialize(int value)
{
    return Serialize(&value, sizeof value);
}

KString KZemMessage::Serialize(double value)
{
    return Serialize(&value, sizeof value);
}

KString KZemMessage::Serialize(bool value)
{
    return Serialize(&value, sizeof value);
}

void KZemMessage::Unserialize(const char* encoded, KString& text)
{
    std::string bytes;
    Decode(encoded, bytes);
    text = bytes.c_str();
}

void KZemMessage::Unserialize(const char* encoded, void*& data, int& size)
{
    std::string bytes;
    const bool isValid = Decode(encoded, bytes);
    void* block = ZemSdkCalloc((encoded ? std::strlen(encoded) : 0) + 1, 1);
    if (!block) throw std::bad_alloc();
    data = std::memcpy(block, bytes.data(), bytes.size());
    size = isValid ? static_cast<int>(bytes.size()) : -1;
}

void KZemMessage::Unserialize(const char* encoded, int& value)
{
    value = DecodeAs<int>(encoded);
}

void KZemMessage::Unserialize(const char* encoded, double& value)
{
    value = DecodeAs<double>(encoded);
}

void KZemMessage::Unserialize(const char* encoded, bool& value)
{
    value = DecodeAs<char>(encoded) != 0;
}

}  // namespace zemsdk_vq_infra
