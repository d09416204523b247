#include "zemfilesdk/io/format_renaming.h"

#include "zemfilesdk/io/renaming_p.h"

namespace zemsdk_vq_infra {

using namespace renaming;

namespace {

using Utilities = KZemRenamingStrategyUtilities;

constexpr std::string_view kCodeToken = "ZEMASC";
constexpr size_t kCodeDigits = 3;

void AppendCode(std::string& text, char c)
{
    const std::string digits = std::to_string(static_cast<unsigned char>(c));
    text.append(kCodeToken).append(kCodeDigits - digits.size(), '0').append(digits);
}

/// Applies a function of `KZemRenamingStrategyUtilities` to the current name. Returns the result of this
/// function.
template <class... Arguments, class... Values>
bool Edit(KName& name, bool (*edit)(KString&, Arguments...), Values... values)
{
    KString text = name.GetCurrentName();
    const bool changed = edit(text, values...);
    if (changed) name.SetCurrentName(text);
    return changed;
}

bool RenameScene(KZemScene* scene, const std::function<bool(KName&)>& rename)
{
    if (!scene) return false;
    bool result = false;
    ForEachClass([&](const kZemClassId& classId) { result |= RenameObjects(*scene, classId, rename); });
    return result;
}

}  // namespace

// Encoding and decoding single names.

bool KZemRenamingStrategyUtilities::EncodeDuplicate(KString& name, int count)
{
    name = std::string(name.Buffer()).append(kDuplicateMarker).append(std::to_string(count)).c_str();
    return true;
}

bool KZemRenamingStrategyUtilities::DecodeDuplicate(KString& name)
{
    std::string text = name.Buffer();
    size_t start = text.find(kDuplicateMarker);
    if (start == kNowhere) {
        start = text.rfind('(');
        const size_t close = text.rfind(')');
        // Parentheses that aren't at the end, or have no text before them, are part of the name.
        if (start == kNowhere || start == 0 || close != text.size() - 1) return false;
        if (close == start + 1 || !AreDigitsBetween(text, start, close)) return false;
    }
    const size_t caseMarker = text.find(kCaseMarker);
    text.erase(start, caseMarker > start ? caseMarker - start : kNowhere);
    name = text.c_str();
    return true;
}

bool KZemRenamingStrategyUtilities::EncodeCaseInsensitive(KString& name, KString other)
{
    if (name.Lower() != other.Lower()) return false;
    name = other + MakeCaseMarker(name.Buffer(), other.Buffer()).c_str();
    return true;
}

bool KZemRenamingStrategyUtilities::DecodeCaseInsensitive(KString& name)
{
    std::string text = name.Buffer();
    if (!UndoCaseMarker(text)) return false;
    name = text.c_str();
    return true;
}

bool KZemRenamingStrategyUtilities::EncodeNonAlpha(KString& name, bool encodeFirst, KString keep)
{
    const std::string_view text = name.Buffer();
    const std::string_view kept = keep.Buffer();
    std::string result;
    if (encodeFirst && text.empty()) AppendCode(result, '\0');
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (IsLetter(c) || (IsDigit(c) && !(encodeFirst && i == 0)) || kept.find(c) != kNowhere) {
            result += c;
        } else {
            AppendCode(result, c);
        }
    }
    if (result.size() == text.size()) return false;
    name = result.c_str();
    return true;
}

bool KZemRenamingStrategyUtilities::DecodeNonAlpha(KString& name)
{
    // Search for "ZEMASC" at the end of `result`, not in the original name. A decoded character can complete
    // another "ZEMASC".
    std::string_view rest = name.Buffer();
    std::string result;
    bool found = false;
    while (!rest.empty()) {
        result += rest.front();
        rest.remove_prefix(1);
        while (result.size() >= kCodeToken.size() &&
               result.compare(result.size() - kCodeToken.size(), kNowhere, kCodeToken) == 0) {
            const std::string_view digits = rest.substr(0, kCodeDigits);
            const char c = static_cast<char>(ReadBits(digits));
            result.replace(result.size() - kCodeToken.size(), kNowhere, 1, c);
            rest.remove_prefix(c == '\0' ? rest.size() : digits.size());
            found = true;
        }
    }
    if (found) name = result.c_str();
    return found;
}

// The base class.

KZemRenamingStrategyBase::KZemRenamingStrategyBase(char separator) : mSeparator(separator) {}

KZemRenamingStrategyBase::~KZemRenamingStrategyBase() = default;

void KZemRenamingStrategyBase::CleanUp()
{
    mRepeats.clear();
}

bool KZemRenamingStrategyBase::MakeUnique(KName& name)
{
    const auto [entry, isNew] = mRepeats.try_emplace(name.GetCurrentName(), 0);
    if (!isNew) {
        Edit(name, Utilities::EncodeDuplicate, ++entry->second);
        mRepeats.try_emplace(name.GetCurrentName(), 0);
    }
    NoteNameSpace(name, mSeparator);
    return !isNew;
}

// The strategies for the formats.

bool KZemRenamingStrategyUnique::DecodeScene(KZemScene* scene)
{
    return RenameScene(scene, [this](KName& name) { return DecodeString(name); });
}

bool KZemRenamingStrategyUnique::EncodeScene(KZemScene* scene)
{
    return RenameScene(scene, [this](KName& name) { return EncodeString(name); });
}

bool KZemRenamingStrategyUnique::DecodeString(KName& name)
{
    const bool wasDuplicate = Edit(name, Utilities::DecodeDuplicate);
    return Edit(name, Utilities::DecodeCaseInsensitive) || wasDuplicate;
}

bool KZemRenamingStrategyUnique::EncodeString(KName& name)
{
    return MakeUnique(name);
}

bool KZemRenamingStrategyRovanthel::DecodeString(KName& name)
{
    return Edit(name, Utilities::DecodeDuplicate);
}

bool KZemRenamingStrategyTovi::DecodeString(KName& name)
{
    Edit(name, Utilities::DecodeNonAlpha);
    return Edit(name, Utilities::DecodeDuplicate);
}

bool KZemRenamingStrategyTovi::EncodeString(KName& name)
{
    Edit(name, Utilities::EncodeNonAlpha, true, "_:");
    return MakeUnique(name);
}

bool KZemRenamingStrategyBrix::DecodeString(KName& name)
{
    Edit(name, Utilities::DecodeNonAlpha);
    return true;
}

bool KZemRenamingStrategyBrix::EncodeString(KName& name)
{
    Edit(name, Utilities::EncodeNonAlpha, false, "_.");
    return true;
}

}  // namespace zemsdk_vq_infra
