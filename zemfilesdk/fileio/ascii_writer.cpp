// Writes names, values and comments to ASCII files.

#include "zemfilesdk/fileio/engine_p.h"
#include "zemfilesdk/fileio/field_list_p.h"
#include "zemfilesdk/fileio/record_names_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr char kEscapedCharacters[] = "\"\n\r";
constexpr const char* kEscapes[] = {"&quot;", "&lf;", "&cr;"};

/// Names that contain one of these characters are written in quotes.
constexpr char kQuotedNameCharacters[] = "@:;, \t\n\r{}";

/// Whether readers can restore the name of a record. `written` is the name as it appears in the file: in
/// quotes if it needs them.
///
/// Names are written without escape sequences, so readers would misunderstand names with certain characters:
/// - A double quote in a name looks like the start or the end of the name.
/// - A carriage return is read as a line feed.
/// - Blanks and comments at the start of a line are skipped, even if the line is part of a name.
/// - Braces look like those of a block, unless both quotes around the name are on the same line.
bool CanBeReadBack(std::string_view written)
{
    if (written.empty()) return true;
    if (written.front() != '"') return !IsBlank(written.front()) && written.find('"') == written.npos;
    const std::string_view name = written.substr(1, written.size() - 2);
    if (name.find_first_of("\"\r") != name.npos) return false;
    if (name.find('\n') == name.npos) return true;
    for (size_t i = 1; i < name.size(); ++i) {
        if (name[i - 1] == '\n' && (IsBlank(name[i]) || name[i] == ';')) return false;
    }
    return name.find_first_of("{}") == name.npos;
}

}  // namespace

bool KZemIsRecordName(const char* name, bool isBinary)
{
    if (isBinary) return std::strlen(name) <= kZemMaxRecordName;
    KString quoted;
    KZemEnginePrivate::QuoteFieldName(name, quoted);
    return CanBeReadBack(quoted.Buffer());
}

void KZemEnginePrivate::WriteText(std::string_view text)
{
    Write(text.data(), text.size());
}

void KZemEnginePrivate::ASCIICheckValues()
{
    if (!mBinary && mValueCounter != 0 && mWindow.GetPosition() - mValuesStart > gZemSizeLimits.textRecord)
        FailAsTooLarge();
}

void KZemEnginePrivate::ASCIIWriteIndent()
{
    for (int i = 0; i < mLevel && !mBinary; ++i) WriteText("    ");
}

void KZemEnginePrivate::ASCIIWriteFieldName(const char* name)
{
    KString quoted;
    QuoteFieldName(name, quoted);
    if (!KZemIsRecordName(name, false)) {
        Fail(KZem::eInvalidData, "Begin Field error : Field name cannot be read back");
        return;
    }
    ASCIIWriteIndent();
    WriteText(quoted.Buffer());
    WriteText(": ");
    mNameSpansLines = std::strchr(quoted.Buffer(), '\n') != nullptr;
}

/// If a name contains a line feed, its closing quote is on another line than its opening quote. Readers would
/// pair this closing quote with the opening quote of the value that follows. They would then mistake a brace
/// in the value for the start or the end of a block. A line feed before the value prevents this.
void KZemEnginePrivate::ASCIIProtectBraces(std::string_view text)
{
    if (!mNameSpansLines || text.find_first_of("{}") == text.npos) return;
    WriteText("\n");
    mNameSpansLines = false;
}

void KZemEnginePrivate::QuoteFieldName(const char* name, KString& quoted)
{
    const std::string_view text = name ? name : "";
    const bool begins = !text.empty() && text.front() == '"';
    const bool ends = text.size() > 1 && text.back() == '"';
    const bool needed = begins || ends || text.find_first_of(kQuotedNameCharacters) != text.npos;
    quoted = needed && !begins ? "\"" : "";
    quoted += name;
    if (needed && !ends) quoted += '"';
}

std::string KZemEnginePrivate::Escape(std::string_view text)
{
    std::string escaped;
    for (;;) {
        const size_t plain = std::min(text.find_first_of(kEscapedCharacters), text.size());
        escaped += text.substr(0, plain);
        if (plain == text.size()) return escaped;
        escaped += kEscapes[std::strchr(kEscapedCharacters, text[plain]) - kEscapedCharacters];
        text.remove_prefix(plain + 1);
    }
}

void KZemEnginePrivate::ASCIIWriteValue(std::string_view text)
{
    const bool separated = mValueCounter > 1;
    ASCIIProtectBraces(text);
    if (separated) WriteText(",");
    WriteText(text);
    WrapLine(text.size() + separated);
}

void KZemEnginePrivate::WrapLine(size_t length)
{
    mCurrentColumn += int(std::min<size_t>(length, size_t(mAsciiLineWidth) + 1));
    if (mCurrentColumn <= mAsciiLineWidth) return;
    WriteText("\n" + std::string(size_t(mContinuationIndent), ' '));
    mCurrentColumn = mContinuationIndent;
}

void KZem::WriteComments(const char* text)
{
    KZemEnginePrivate& engine = *mPrivate;
    if (engine.mError.GetLastErrorID() != eNoError) return;
    if (!engine.mFile || !engine.mFile->IsOpened()) {
        engine.Fail(eFileNotOpened);
        return;
    }
    if (engine.mBinary || !engine.CanWrite()) return;
    engine.ASCIIWriteIndent();
    if (text && *text) {
        engine.WriteText(";");
        engine.WriteText(text);
    }
    engine.WriteText("\n");
    engine.CheckWritten();
}

}  // namespace zemsdk_vq_infra
