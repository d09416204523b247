#include "zemfilesdk/shading/assets/asset_platform.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "zemfilesdk/platform/files.h"

namespace files = zemsdk_vq_infra::platform;

namespace quillmar::platform::core::string {

namespace {

/// Whether `WideString` contains UTF-16, where characters above U+FFFF are pairs of surrogates.
constexpr bool kIsUtf16 = sizeof(wchar_t) == 2;

/// `WideString` stores a byte that isn't valid UTF-8 as the sum of this code and the byte.
constexpr char32_t kStrayByte = 0xDC00;
constexpr char32_t kReplacement = 0xFFFD;

/// The four forms of a UTF-8 character. The index of a form is the number of bytes after the first one.
/// `mMask` selects the bits of the first byte that identify the form, and `mLead` is their value. `mLowest`
/// is the lowest code point that needs this form.
constexpr struct {
    unsigned char mMask;
    unsigned char mLead;
    char32_t mLowest;
} kForms[] = {{0x80, 0x00, 0}, {0xE0, 0xC0, 0x80}, {0xF0, 0xE0, 0x800}, {0xF8, 0xF0, 0x10000}};

bool IsCharacter(char32_t code)
{
    return code <= 0x10FFFF && (code < 0xD800 || code > 0xDFFF);
}

/// Decodes the first character of the string. Returns the number of its bytes, or 0 if the string doesn't
/// start with a valid UTF-8 character.
size_t Decode(std::string_view text, char32_t& code)
{
    const auto first = static_cast<unsigned char>(text[0]);
    for (size_t more = 0; more < std::min(std::size(kForms), text.size()); ++more) {
        if ((first & kForms[more].mMask) != kForms[more].mLead) continue;
        code = char32_t(first - kForms[more].mLead);
        for (const char byte : text.substr(1, more)) {
            if ((byte & 0xC0) != 0x80) return 0;
            code = code << 6 | char32_t(byte & 0x3F);
        }
        return code >= kForms[more].mLowest && IsCharacter(code) ? more + 1 : 0;
    }
    return 0;
}

void Encode(char32_t code, std::string& text)
{
    size_t more = std::size(kForms) - 1;
    while (code < kForms[more].mLowest) --more;
    text += char(kForms[more].mLead | code >> 6 * more);
    while (more-- > 0) text += char(0x80 | (code >> 6 * more & 0x3F));
}

/// Whether the string starts with two surrogates that represent a character above U+FFFF.
bool IsPair(std::wstring_view text)
{
    return kIsUtf16 && text.size() > 1 && text[0] >= 0xD800 && text[0] <= 0xDBFF && text[1] >= 0xDC00 &&
           text[1] <= 0xDFFF;
}

}  // namespace

IString::~IString() = default;

UTF8String::UTF8String(const WideString& wide)
{
    for (std::wstring_view rest = wide.string(); !rest.empty(); rest.remove_prefix(1)) {
        auto code = char32_t(rest[0]);
        if (IsPair(rest)) {
            code = 0x10000 + ((code - 0xD800) << 10 | (char32_t(rest[1]) - 0xDC00));
            Encode(code, mText);
            rest.remove_prefix(1);
        } else if (code >= kStrayByte + 0x80 && code <= kStrayByte + 0xFF) {
            mText += char(code - kStrayByte);
        } else {
            Encode(IsCharacter(code) ? code : kReplacement, mText);
        }
    }
}

const char* UTF8String::value() const
{
    return mText.c_str();
}

size_t UTF8String::length() const
{
    return mText.size();
}

void UTF8String::set(const char* text)
{
    mText = text ? text : "";
}

UTF8String UTF8String::substr(size_t start, size_t count) const
{
    return mText.substr(std::min(start, mText.size()), count).c_str();
}

UTF8String& UTF8String::concat(const UTF8String& other)
{
    mText += other.mText;
    return *this;
}

void WideString::set(const UTF8String& text)
{
    mText.clear();
    for (std::string_view rest = text.value(); !rest.empty();) {
        char32_t code = 0;
        const size_t length = Decode(rest, code);
        if (length == 0) code = kStrayByte + static_cast<unsigned char>(rest[0]);
        if (kIsUtf16 && code >= 0x10000) {
            mText += wchar_t(0xD800 + ((code - 0x10000) >> 10));
            mText += wchar_t(0xDC00 + ((code - 0x10000) & 0x3FF));
        } else {
            mText += wchar_t(code);
        }
        rest.remove_prefix(std::max<size_t>(length, 1));
    }
}

}  // namespace quillmar::platform::core::string

namespace quillmar::platform::core::io {

IDataStream::~IDataStream() = default;

FileDataStream::FileDataStream(const string::WideString& path, const string::WideString& mode,
                               size_t bufferSize)
    : mPath(path), mMode(mode), mBuffer(bufferSize)
{
}

FileDataStream::~FileDataStream()
{
    FileDataStream::close();
}

bool FileDataStream::open()
{
    if (mFile) return true;
    mFile = files::OpenFile(mPath.value(), mMode.value());
    // Windows doesn't accept a buffer with a single byte.
    if (mFile && mBuffer.size() > 1) std::setvbuf(mFile, mBuffer.data(), _IOFBF, mBuffer.size());
    return mFile != nullptr;
}

bool FileDataStream::close()
{
    if (mFile && !zemsdk_vq_infra::platform::CloseFile(std::exchange(mFile, nullptr))) mHasLostData = true;
    mDirection = eUnused;
    return !std::exchange(mHasLostData, false);
}

/// Prepares the file for reading or writing. The C library requires a seek between reading and writing. There
/// is no seek before the first operation, because it would fail for pipes.
bool FileDataStream::Turn(EDirection direction)
{
    if (!mFile || (mDirection != eUnused && mDirection != direction && rseek(0, eCurrent) < 0)) return false;
    mDirection = direction;
    return true;
}

size_t FileDataStream::read(void* buffer, size_t size)
{
    return size > 0 && Turn(eReading) ? std::fread(buffer, 1, size, mFile) : 0;
}

size_t FileDataStream::write(const void* data, size_t size)
{
    const size_t written = size > 0 && Turn(eWriting) ? std::fwrite(data, 1, size, mFile) : 0;
    if (mFile && written < size) mHasLostData = true;
    return written;
}

bool FileDataStream::flush()
{
    if (mFile && mDirection == eWriting && std::fflush(mFile) != 0) mHasLostData = true;
    return mFile && !mHasLostData;
}

int64_t FileDataStream::rseek(int64_t offset, int position)
{
    constexpr int kOrigins[] = {SEEK_SET, SEEK_CUR, SEEK_END};
    if (!mFile || position < eStart || position > eEnd || (mDirection == eWriting && !flush())) return -1;
    return files::SeekFile(mFile, offset, kOrigins[position]) ? files::TellFile(mFile) : -1;
}

}  // namespace quillmar::platform::core::io

namespace quillmar::platform::assets {

void IPathResolver::addSearchPath(const UTF8String&) {}

// The destructors are defined here so that the type information of the interfaces exists only in this
// library. Otherwise a host would have its own copy, and `dynamic_cast` could fail for its objects.
IPropertyConstTable::~IPropertyConstTable() = default;
IPropertyConstTable::IProperty::~IProperty() = default;
IPropertyConstTable::IProperty::IValue::~IValue() = default;
IPropertyConstTable::IProperty::IBinaryValue::~IBinaryValue() = default;
IPropertyConstTable::IProperty::IStringValue::~IStringValue() = default;
IPropertyConstTable::IProperty::IUriValue::~IUriValue() = default;
IPropertyConstTable::IProperty::IBooleanValue::~IBooleanValue() = default;
IPropertyConstTable::IProperty::IIntegerValue::~IIntegerValue() = default;
IPropertyConstTable::IProperty::IScalarValue::~IScalarValue() = default;
IPropertyConstTable::IProperty::IColorValue::~IColorValue() = default;
IPropertyTable::~IPropertyTable() = default;
IAssetSchema::~IAssetSchema() = default;
IAssetDescriptor::~IAssetDescriptor() = default;
IAssetInstance::~IAssetInstance() = default;
IPathResolver::~IPathResolver() = default;
IAssetSerializer::~IAssetSerializer() = default;
IAssetSerializer::IPathSerializer::~IPathSerializer() = default;
ILibraryRequest::~ILibraryRequest() = default;
IAssetLibrary::~IAssetLibrary() = default;
IAssetLibraryReader::~IAssetLibraryReader() = default;
IAssetLibraryManager::~IAssetLibraryManager() = default;

}  // namespace quillmar::platform::assets
