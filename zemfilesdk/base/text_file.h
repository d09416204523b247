#pragma once

#include <cstdarg>
#include <cstdio>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A keyword and how often it was met. A table of them ends with an entry whose keyword is the empty text.
struct KToken {
    const char* mToken;
    int mCount;
};

/// Reads a text file token by token: blank lines and comments are passed over, and a cursor moves through the
/// line.
///
/// The texts and character sets given to it are kept as pointers and must outlive it. Numbers are read and
/// written as in the "C" locale.
class ZEMSDK_API KTextFile {
public:
    /// Receives a message that names the file's title and the line.
    typedef void (*MessageCallback)(const char* message);

    /// `delimiters` part the tokens. A line whose first other character is one of `commentCharacters` is
    /// skipped.
    KTextFile(const char* title, const char* delimiters, const char* commentCharacters, bool caseSensitive,
              bool messagesEnabled);
    virtual ~KTextFile();
    KTextFile(const KTextFile&) = delete;
    KTextFile& operator=(const KTextFile&) = delete;

    /// Opens and loads the first line that holds something.
    bool Open(const char* path, const char* mode);
    /// True when a file was open and everything written to it was stored.
    bool Close();
    /// Goes back to the first line. The line number counts on.
    bool FirstLine();
    /// Loads the next line that holds something; false at the end of the file.
    bool NextLine();
    bool Eof() const { return mEof; }
    /// Whether the last `NextLine` passed over a line.
    bool EmptyLineSkipped() const { return mEmptyLineSkipped; }

    /// The text from the cursor to the end of the line.
    operator char*() const { return mCursor; }
    /// The first place from `text` on that is no delimiter.
    char* Strip(char* text) const;

    /// The typed reads answer false, with the cursor where it was, when the text doesn't fit. All but the two
    /// for single characters pass over the delimiters that follow.
    bool GetChar(char* ch);
    bool PeakChar(char* ch) const;
    bool GetInteger(int* value);
    /// Also takes "inf" and "-inf" at the end of the line.
    bool GetDouble(double* value, double scale = 1.0);
    bool GetPair(double* values, double scale = 1.0);
    bool GetVector(double* values, double scale = 1.0);
    /// Text up to the next string delimiter, at most 1,023 characters.
    bool GetString(KString& text);
    /// The same with at most `size` characters: the buffer holds `size` + 1.
    bool GetString(char* buffer, int size);

    int Compare(const char* a, const char* b) const;
    bool Find(const char* set, char ch) const;
    /// The place behind the token's keyword when `text` begins with it, else null.
    char* CmpTok(char* text, const KToken* token) const;
    /// The index of the first keyword that the text at the cursor begins with, else -1.
    int Check(const KToken* tokens) const;
    /// The same, and on a match moves behind it and counts it.
    int Handle(KToken* tokens);
    /// Sets the counts to 0. Always false.
    bool InitTokens(KToken* tokens);

    /// Both return what held before.
    const char* SetDel(const char* delimiters);
    const char* SetStringDel(const char* delimiters);

    void SetDebugCallback(MessageCallback callback) { mDebug = callback; }
    void SetWarningCallback(MessageCallback callback) { mWarning = callback; }
    void SetErrorCallback(MessageCallback callback) { mError = callback; }

    /// Messages of any length. `Debug` and `Warning` answer false, `Error` true, whether or not anybody
    /// listens.
    bool Debug(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool Warning(const char* format, ...) __attribute__((format(printf, 2, 3)));
    bool Error(const char* format, ...) __attribute__((format(printf, 2, 3)));

    /// Writes two spaces for each level and the text; the number of characters of the text, below 0 on
    /// failure.
    int Print(int indent, const char* format, ...) __attribute__((format(printf, 3, 4)));

private:
    bool LoadLineInBuffer(size_t& length);
    bool ScanDoubles(double* values, int count, double scale);
    size_t PassString(size_t longest);
    void Send(MessageCallback callback, const char* kind, const char* format, va_list arguments) const;

    FILE* mStream = nullptr;
    int mLineNumber = 0;
    int mBufferSize;
    char* mBuffer;
    char* mCursor;
    bool mMessagesEnabled;
    bool mCaseSensitive;
    const char* mDelimiters;
    const char* mStringDelimiters;
    const char* mCommentCharacters;
    const char* mTitle;
    bool mEof = true;
    bool mEmptyLineSkipped = false;
    MessageCallback mDebug = nullptr;
    MessageCallback mWarning = nullptr;
    MessageCallback mError = nullptr;
};

}  // namespace zemsdk_vq_infra
