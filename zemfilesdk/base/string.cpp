#include "zemfilesdk/base/string.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#include "zemfilesdk/base/number_text.h"

namespace zemsdk_vq_infra {

namespace {

constexpr const char* kWhiteSpace = " \t\n\v\f\r";

std::string_view ViewOf(const char* text)
{
    return text ? std::string_view(text) : std::string_view();
}

/// Returns the characters of `text` before its first NUL, but at most `count`. If `text` has at least `count`
/// characters, it doesn't need a NUL.
std::string_view ViewOf(const char* text, size_t count)
{
    return text ? std::string_view(text, strnlen(text, count)) : std::string_view();
}

/// Returns the part of `text` before its first NUL byte.
std::string_view UpToNul(std::string_view text)
{
    return text.substr(0, text.find('\0'));
}

/// Allocates a copy of `text`, or returns null if `text` is empty. Returning null saves memory, since objects
/// contain many strings that stay empty.
std::string* MakeText(std::string_view text)
{
    return text.empty() ? nullptr : new std::string(text);
}

KString MakeString(std::string_view text)
{
    return KString(text.data(), text.size());
}

int Position(size_t position)
{
    return position == std::string_view::npos ? -1 : int(position);
}

/// Removes the next token from `rest` and stores it in `token`. Returns false if there is none.
bool NextToken(std::string_view& rest, std::string_view separators, std::string_view& token)
{
    const size_t begin = rest.find_first_not_of(separators);
    if (begin == std::string_view::npos) return false;
    const size_t end = std::min(rest.find_first_of(separators, begin), rest.size());
    token = rest.substr(begin, end - begin);
    rest.remove_prefix(end);
    return true;
}

}  // namespace

int KCompareNoCase(const char* a, const char* b)
{
    if (!a) a = "";
    if (!b) b = "";
    while (*a == *b && *a != '\0') ++a, ++b;  // Fast path: equal strings usually have the same case.
    for (;; ++a, ++b) {
        const int difference = int((unsigned char)KToLower(*a)) - int((unsigned char)KToLower(*b));
        if (difference != 0 || *a == '\0') return difference;
    }
}

void KString::Init()
{
    mText = new std::string;
}

KString::KString() : mText(nullptr) {}

KString::KString(const KString& other) : mText(MakeText(other.View())) {}

KString::KString(const char* text) : mText(MakeText(ViewOf(text))) {}

KString::KString(const char* text, size_t count)
    : mText(MakeText(text ? std::string_view(text, count) : std::string_view()))
{
}

KString::KString(char c, size_t count) : mText(new std::string(count, c)) {}

KString::KString(int value) : mText(new std::string(std::to_string(value))) {}

KString::KString(float value) : KString(double(value)) {}

KString::KString(double value) : mText(new std::string(FormatFixed(value))) {}

KString::~KString()
{
    delete mText;
    // Hosts can call the destructor of an array item before the array does. The second call then has to find
    // a null pointer. Without `volatile`, the compiler would remove this assignment.
    *const_cast<std::string* volatile*>(&mText) = nullptr;
}

void KString::Destroy()
{
    delete this;
}

const KString& KString::operator=(const KString& other)
{
    if (this != &other) Text() = other.View();
    return *this;
}

const KString& KString::operator=(KString&& other) noexcept
{
    // If the characters fit into the existing memory, copy them. Pointers to this memory then stay valid, as
    // they do after other assignments.
    if (mText && other.GetLen() <= mText->capacity()) return *this = other;
    Swap(other);
    other.Empty();
    return *this;
}

const KString& KString::operator=(char c)
{
    Text().assign(1, c);
    return *this;
}

const KString& KString::operator=(int value)
{
    return *this = std::to_string(value).c_str();
}

const KString& KString::operator=(float value)
{
    return *this = double(value);
}

const KString& KString::operator=(double value)
{
    return *this = FormatFixed(value).c_str();
}

const KString& KString::operator=(const char* text)
{
    // Don't allocate memory to assign an empty string to an empty string. Destructors contain such
    // assignments, and must also work when there is no memory.
    const std::string_view view = ViewOf(text);
    if (mText || !view.empty()) Text() = view;
    return *this;
}

const KString& KString::Copy(const char* text, size_t count)
{
    if (text) Text() = ViewOf(text, count);
    return *this;
}

KString& KString::Empty()
{
    if (mText) mText->clear();
    return *this;
}

void KString::Swap(KString& other) noexcept
{
    std::swap(mText, other.mText);
}

const KString& KString::operator+=(const KString& other)
{
    Text() += other.View();
    return *this;
}

const KString& KString::operator+=(char c)
{
    Text() += c;
    return *this;
}

const KString& KString::operator+=(int value)
{
    Text() += std::to_string(value);
    return *this;
}

const KString& KString::operator+=(float value)
{
    return *this += double(value);
}

const KString& KString::operator+=(double value)
{
    Text() += FormatFixed(value);
    return *this;
}

const KString& KString::operator+=(const char* text)
{
    Text() += ViewOf(text);
    return *this;
}

const KString& KString::Append(const char* text, size_t count)
{
    Text() += ViewOf(text, count);
    return *this;
}

bool KString::operator==(const KString& other) const
{
    return View() == other.View();
}

bool KString::operator<(const KString& other) const
{
    return View() < other.View();
}

int KString::Compare(const char* text) const
{
    return View().compare(ViewOf(text));
}

int KString::CompareNoCase(const char* text) const
{
    return KCompareNoCase(Buffer(), text);
}

int KString::Find(char c, size_t start) const
{
    return Position(View().find(c, start));
}

int KString::Find(const char* text, size_t start) const
{
    return Position(View().find(ViewOf(text), start));
}

int KString::ReverseFind(char c) const
{
    return Position(View().rfind(c));
}

int KString::FindOneOf(const char* set, size_t start) const
{
    return Position(View().find_first_of(ViewOf(set), start));
}

bool KString::FindAndReplace(const char* find, const char* replace, size_t start)
{
    const std::string_view wanted = ViewOf(find);
    const size_t position = View().find(wanted, start);
    if (position == std::string_view::npos) return false;
    // `replace` can point to characters of this string. `std::string::replace` allows that.
    const std::string_view substitute = ViewOf(replace);
    Text().replace(position, wanted.size(), substitute.data(), substitute.size());
    return true;
}

bool KString::ReplaceAll(char find, char replace)
{
    bool found = false;
    for (char& c : Text()) {
        if (c != find) continue;
        c = replace;
        found = true;
    }
    return found;
}

KString KString::Left(size_t count) const
{
    return MakeString(UpToNul(View().substr(0, count)));
}

KString KString::Right(size_t count) const
{
    return MakeString(UpToNul(View().substr(GetLen() - std::min(count, GetLen()))));
}

KString KString::Mid(size_t start, size_t count) const
{
    if (start > GetLen()) throw std::out_of_range("invalid string position");
    return MakeString(UpToNul(View().substr(start, count)));
}

KString KString::Mid(size_t start) const
{
    return Mid(start, std::string_view::npos);
}

KString KString::Upper() const
{
    KString result(Buffer());
    for (char& c : result.Text()) c = KToUpper(c);
    return result;
}

KString KString::Lower() const
{
    KString result(Buffer());
    for (char& c : result.Text()) c = KToLower(c);
    return result;
}

KString KString::Pad(PaddingType side, size_t count, char c) const
{
    KString result = Left(count);
    std::string& text = result.Text();
    const size_t missing = count - text.size();
    size_t before = 0;
    switch (side) {
        case eRight:
            break;
        case eLeft:
            before = missing;
            break;
        case eBoth:
            before = missing / 2;
            break;
        default:
            return result;
    }
    text.insert(0, before, c);
    text.append(missing - before, c);
    return result;
}

KString KString::UnPad(PaddingType side) const
{
    std::string_view text = View();
    if (side == eRight || side == eBoth) text = text.substr(0, text.find_last_not_of(kWhiteSpace) + 1);
    if (side == eLeft || side == eBoth)
        text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
    return MakeString(text);
}

KString KString::GetToken(int index, const char* separators) const
{
    std::string_view rest = View();
    std::string_view token;
    for (int i = 0; i <= index; ++i) {
        if (!NextToken(rest, ViewOf(separators), token)) return KString();
    }
    return MakeString(UpToNul(token));
}

int KString::GetTokenCount(const char* separators) const
{
    std::string_view rest = View();
    std::string_view token;
    int count = 0;
    while (NextToken(rest, ViewOf(separators), token)) ++count;
    return count;
}

KString operator+(const KString& a, const KString& b)
{
    KString result(a);
    result += b;
    return result;
}

KString operator+(const KString& a, char b)
{
    KString result(a);
    result += b;
    return result;
}

KString operator+(const KString& a, int b)
{
    KString result(a);
    result += b;
    return result;
}

KString operator+(const KString& a, float b)
{
    KString result(a);
    result += b;
    return result;
}

KString operator+(const KString& a, double b)
{
    KString result(a);
    result += b;
    return result;
}

KString operator+(const KString& a, const char* b)
{
    KString result(a);
    result += b;
    return result;
}

}  // namespace zemsdk_vq_infra
