#pragma once

#include <cstdarg>
#include <cstdio>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A keyword, and how often `KTextFile::Handle` has found it. Arrays of keywords end with an item whose
/// `mToken` is the empty string.
struct KToken {
    const char* mToken;
    int mCount;
};

/// Reads a text file line by line, and writes formatted text.
///
/// `Open` and `NextLine` load a line into memory. They skip blank lines and comments. The `Get...` functions
/// then read the values in this line one after the other. The cursor is the position of the next value.
///
/// The strings that you pass to the constructor, `SetDel` and `SetStringDel` aren't copied. They must exist
/// as long as the object uses them. Numbers have a decimal point in any locale.
class ZEMSDK_API KTextFile {
public:
    /// Receives a message. The message contains the current line number, and the `title` that was passed to
    /// the constructor.
    typedef void (*MessageCallback)(const char* message);

    /// `title` is the name of the file in messages. `delimiters` are the characters that separate values.
    /// They should include `"\n"`: otherwise, blank lines aren't skipped. A line is a comment if its first
    /// character that isn't a delimiter is one of `commentCharacters`.
    ///
    /// `caseSensitive` determines whether `Compare` distinguishes uppercase and lowercase letters. Keywords
    /// are always compared without regard to case. If `messagesEnabled` is false, the callbacks for messages
    /// are never called.
    KTextFile(const char* title, const char* delimiters, const char* commentCharacters, bool caseSensitive,
              bool messagesEnabled);
    virtual ~KTextFile();
    KTextFile(const KTextFile&) = delete;
    KTextFile& operator=(const KTextFile&) = delete;

    /// Opens a file and loads its first line that isn't blank or a comment. `mode` is that of `fopen`.
    bool Open(const char* path, const char* mode);
    /// Closes the file. Returns true if a file was open and everything written to it could be stored.
    bool Close();
    /// Goes back to the start of the file, and loads the first line that isn't blank or a comment. Doesn't
    /// reset `Eof` or the line number in messages.
    bool FirstLine();
    /// Loads the next line that isn't blank or a comment. Returns false at the end of the file.
    bool NextLine();
    bool Eof() const { return mEof; }
    /// Whether blank lines or comments were skipped just before the current line.
    bool EmptyLineSkipped() const { return mEmptyLineSkipped; }

    /// Returns the rest of the line, beginning at the cursor.
    operator char*() const { return mCursor; }
    /// Returns a pointer to the first character of `text` that isn't a delimiter.
    char* Strip(char* text) const;

    /// The `Get...` functions read a value at the cursor, and move the cursor past this value and the
    /// delimiters that follow. If there is no value of the expected type, they return false and don't move
    /// the cursor.
    ///
    /// `GetChar` moves the cursor by only one character, even if a delimiter follows. `PeakChar` doesn't move
    /// the cursor.
    bool GetChar(char* ch);
    bool PeakChar(char* ch) const;
    bool GetInteger(int* value);
    /// Reads a number and multiplies it by `scale`. Also accepts "inf" and "-inf".
    bool GetDouble(double* value, double scale = 1.0);
    bool GetPair(double* values, double scale = 1.0);
    bool GetVector(double* values, double scale = 1.0);
    /// Reads the characters before the next string delimiter, but at most 1,023. `SetStringDel` sets the
    /// string delimiters.
    bool GetString(KString& text);
    /// Reads the characters before the next string delimiter, but at most `size`. `buffer` needs room for
    /// `size` + 1 bytes.
    bool GetString(char* buffer, int size);

    int Compare(const char* a, const char* b) const;
    bool Find(const char* set, char ch) const;
    /// If `text` starts with the keyword of `token`, returns a pointer to the character after the keyword.
    /// Otherwise returns null. Case doesn't matter.
    char* CmpTok(char* text, const KToken* token) const;
    /// Returns the index of the first keyword in `tokens` with which the text at the cursor starts, or -1 if
    /// there is none. Case doesn't matter.
    int Check(const KToken* tokens) const;
    /// Like `Check`, but also moves the cursor past the keyword, and increments the count of the keyword.
    int Handle(KToken* tokens);
    /// Sets the counts of all keywords to 0. Always returns false.
    bool InitTokens(KToken* tokens);

    /// Sets the characters that separate values. Returns the previous ones.
    const char* SetDel(const char* delimiters);
    /// Sets the string delimiters, which are the characters at which `GetString` stops. Returns the previous
    /// ones.
    const char* SetStringDel(const char* delimiters);

    void SetDebugCallback(MessageCallback callback) { mDebug = callback; }
    void SetWarningCallback(MessageCallback callback) { mWarning = callback; }
    void SetErrorCallback(MessageCallback callback) { mError = callback; }

    /// `Debug`, `Warning` and `Error` pass a formatted message to the callback for this kind of message.
    /// `Debug` and `Warning` always return false, and `Error` always returns true, even if there is no
    /// callback.
    bool Debug(const char* format, ...) ZEMSDK_PRINTF(2, 3);
    bool Warning(const char* format, ...) ZEMSDK_PRINTF(2, 3);
    bool Error(const char* format, ...) ZEMSDK_PRINTF(2, 3);

    /// Writes formatted text, indented by two spaces for each level of `indent`. Returns the number of
    /// characters without the indentation, or a negative number if writing fails.
    int Print(int indent, const char* format, ...) ZEMSDK_PRINTF(3, 4);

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
    /// Whether the last operation was a write. C requires a seek between reading and writing. Without it,
    /// some C libraries lose data.
    bool mHasWritten = false;
    MessageCallback mDebug = nullptr;
    MessageCallback mWarning = nullptr;
    MessageCallback mError = nullptr;
};

}  // namespace zemsdk_vq_infra
