#include "zemfilesdk/base/text_file.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <limits>
#include <string>
#include <utility>

#include "zemfilesdk/base/file.h"
#include "zemfilesdk/base/file_p.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/platform/files.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kFirstBufferSize = 10240;
constexpr int kBufferGrowth = 10239;
constexpr size_t kMaxStringLength = 1023;

bool BeginsWithNoCase(const char* text, const char* beginning)
{
    for (; *beginning; ++text, ++beginning) {
        if (KToLower(*text) != KToLower(*beginning)) return false;
    }
    return true;
}

}  // namespace

KTextFile::KTextFile(const char* title, const char* delimiters, const char* commentCharacters,
                     bool caseSensitive, bool messagesEnabled)
    : mBufferSize(kFirstBufferSize), mBuffer(static_cast<char*>(ZemSdkMalloc(kFirstBufferSize))),
      mCursor(mBuffer), mMessagesEnabled(messagesEnabled), mCaseSensitive(caseSensitive),
      mDelimiters(delimiters), mStringDelimiters(delimiters), mCommentCharacters(commentCharacters),
      mTitle(title)
{
    if (!mBuffer) throw std::bad_alloc();
    *mBuffer = 0;
}

KTextFile::~KTextFile()
{
    Close();
    ZemSdkFree(mBuffer);
}

bool KTextFile::Open(const char* path, const char* mode)
{
    Close();
    if (!WideCharFileOpen(&mStream, path, mode)) return false;
    mEof = false;
    std::rewind(mStream);
    NextLine();
    // `NextLine` fails if the file was opened for writing. Clear this error, or `Close` would report it.
    std::clearerr(mStream);
    return true;
}

bool KTextFile::Close()
{
    bool stored = false;
    if (mStream) {
        const bool intact = !std::ferror(mStream);
        stored = platform::CloseFile(mStream) && intact;
    }
    mStream = nullptr;
    mEof = true;
    mLineNumber = 0;
    mCursor = mBuffer;
    *mBuffer = 0;
    return stored;
}

bool KTextFile::FirstLine()
{
    if (!mStream || std::fseek(mStream, 0, SEEK_SET) != 0) return false;
    return NextLine();
}

/// Reads the next line into `mBuffer`. The line can have any length. A CR LF at its end becomes LF.
bool KTextFile::LoadLineInBuffer(size_t& length)
{
    if (!mStream) return false;
    if (std::exchange(mHasWritten, false)) platform::SeekFile(mStream, 0, SEEK_CUR);
    if (!std::fgets(mBuffer, mBufferSize, mStream)) return false;
    length = std::strlen(mBuffer);
    while (length + 1 == size_t(mBufferSize) && mBuffer[length - 1] != '\n') {
        if (mBufferSize > INT_MAX - kBufferGrowth) return false;
        void* grown = ZemSdkRealloc(mBuffer, mBufferSize + kBufferGrowth);
        if (!grown) return false;
        mBuffer = static_cast<char*>(grown);
        mBufferSize += kBufferGrowth;
        // `fgets` fails here if the last line has no line feed and fills the buffer exactly. The line is then
        // complete.
        if (!std::fgets(mBuffer + length, kBufferGrowth + 1, mStream)) break;
        length += std::strlen(mBuffer + length);
    }
    if (length >= 2 && mBuffer[length - 1] == '\n' && mBuffer[length - 2] == '\r') {
        mBuffer[length - 2] = '\n';
        mBuffer[--length] = 0;
    }
    return true;
}

bool KTextFile::NextLine()
{
    const bool anyCharacter = !mDelimiters || !*mDelimiters;
    mEmptyLineSkipped = false;
    size_t length = 0;
    for (bool first = true; LoadLineInBuffer(length); first = false) {
        if (!first) mEmptyLineSkipped = true;
        ++mLineNumber;
        mCursor = mBuffer;
        while (*mCursor && !anyCharacter && Find(mDelimiters, *mCursor) &&
               !Find(mCommentCharacters, *mCursor)) {
            ++mCursor;
        }
        if (!*mCursor || Find(mCommentCharacters, *mCursor)) continue;
        if (mBuffer[length - 1] == '\n') mBuffer[length - 1] = 0;
        return true;
    }
    mEof = true;
    mCursor = mBuffer;
    *mBuffer = 0;
    return false;
}

char* KTextFile::Strip(char* text) const
{
    while (text && *text && Find(mDelimiters, *text)) ++text;
    return text;
}

bool KTextFile::GetChar(char* ch)
{
    if (!PeakChar(ch)) return false;
    ++mCursor;
    return true;
}

bool KTextFile::PeakChar(char* ch) const
{
    if (!*mCursor) return false;
    *ch = *mCursor;
    return true;
}

bool KTextFile::GetInteger(int* value)
{
    const char* end = mCursor;
    const int64_t number = ParseInt64(mCursor, 10, &end);
    if (end == mCursor) return false;
    *value = int(std::clamp<int64_t>(number, INT_MIN, INT_MAX));
    mCursor = Strip(mCursor + (end - mCursor));
    return true;
}

bool KTextFile::GetDouble(double* value, double scale)
{
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    if (Compare(mCursor, "-inf") == 0) {
        *value = -kInfinity;
        mCursor += 4;
        return true;
    }
    if (Compare(mCursor, "inf") == 0) {
        *value = kInfinity;
        mCursor += 3;
        return true;
    }
    return ScanDoubles(value, 1, scale);
}

/// Reads `count` numbers separated by white space, and multiplies them by `scale`.
bool KTextFile::ScanDoubles(double* values, int count, double scale)
{
    const char* place = mCursor;
    for (int i = 0; i < count; ++i) {
        const char* end = place;
        const double number = ParseDouble(place, &end);
        if (end == place) return false;
        values[i] = number * scale;
        place = end;
    }
    mCursor = Strip(mCursor + (place - mCursor));
    return true;
}

bool KTextFile::GetPair(double* values, double scale)
{
    constexpr double kInfinity = std::numeric_limits<double>::infinity();
    char* const start = mCursor;
    for (int i = 0; i < 2; ++i) {
        const bool negative = *mCursor == '-';
        if (BeginsWithNoCase(mCursor + negative, "inf")) {
            values[i] = negative ? -kInfinity : kInfinity;
            mCursor = Strip(mCursor + 3 + negative);
        } else if (!ScanDoubles(values + i, 1, scale)) {
            mCursor = start;
            return false;
        }
    }
    return true;
}

bool KTextFile::GetVector(double* values, double scale)
{
    return ScanDoubles(values, 3, scale);
}

/// Moves the cursor past a string of at most `longest` characters and the delimiters after it. Returns the
/// length of the string.
size_t KTextFile::PassString(size_t longest)
{
    size_t length = 0;
    while (length < longest && mCursor[length] && !Find(mStringDelimiters, mCursor[length])) ++length;
    mCursor = Strip(mCursor + length);
    return length;
}

bool KTextFile::GetString(KString& text)
{
    if (!*mCursor) return false;
    const char* begin = mCursor;
    text = KString(begin, PassString(kMaxStringLength));
    return true;
}

bool KTextFile::GetString(char* buffer, int size)
{
    if (!*mCursor) return false;
    const char* begin = mCursor;
    const size_t length = PassString(std::max(size, 0));
    std::memcpy(buffer, begin, length);
    buffer[length] = 0;
    return true;
}

int KTextFile::Compare(const char* a, const char* b) const
{
    if (!mCaseSensitive) return KCompareNoCase(a, b);
    const int order = std::strcmp(a, b);
    return (order > 0) - (order < 0);
}

bool KTextFile::Find(const char* set, char ch) const
{
    for (; set && *set; ++set) {
        if (KToLower(*set) == ch) return true;
    }
    return false;
}

char* KTextFile::CmpTok(char* text, const KToken* token) const
{
    if (!text || !BeginsWithNoCase(text, token->mToken)) return nullptr;
    return text + std::strlen(token->mToken);
}

int KTextFile::Check(const KToken* tokens) const
{
    for (int i = 0; *tokens[i].mToken; ++i) {
        if (CmpTok(mCursor, &tokens[i])) return i;
    }
    return -1;
}

int KTextFile::Handle(KToken* tokens)
{
    const int index = Check(tokens);
    if (index < 0) return index;
    mCursor = Strip(CmpTok(mCursor, &tokens[index]));
    ++tokens[index].mCount;
    return index;
}

bool KTextFile::InitTokens(KToken* tokens)
{
    for (; *tokens->mToken; ++tokens) tokens->mCount = 0;
    return false;
}

const char* KTextFile::SetDel(const char* delimiters)
{
    return std::exchange(mDelimiters, delimiters);
}

const char* KTextFile::SetStringDel(const char* delimiters)
{
    return std::exchange(mStringDelimiters, delimiters);
}

void KTextFile::Send(MessageCallback callback, const char* kind, const char* format, va_list arguments) const
{
    if (!mMessagesEnabled || !callback) return;
    const std::string message = std::string(mTitle ? mTitle : "") + " read " + kind + " (line " +
                                std::to_string(mLineNumber) + "): " + FormatText(format, arguments);
    callback(message.c_str());
}

bool KTextFile::Debug(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Send(mDebug, "debug", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Warning(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Send(mWarning, "warning", format, arguments);
    va_end(arguments);
    return false;
}

bool KTextFile::Error(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    Send(mError, "error", format, arguments);
    va_end(arguments);
    return true;
}

int KTextFile::Print(int indent, const char* format, ...)
{
    if (!mStream) return -1;
    if (!std::exchange(mHasWritten, true)) platform::SeekFile(mStream, 0, SEEK_CUR);
    for (int i = 0; i < indent; ++i) {
        if (std::fputs("  ", mStream) < 0) return -1;
    }
    const KCLocaleScope locale;
    va_list arguments;
    va_start(arguments, format);
    const int result = std::vfprintf(mStream, format, arguments);
    va_end(arguments);
    return result;
}

}  // namespace zemsdk_vq_infra
