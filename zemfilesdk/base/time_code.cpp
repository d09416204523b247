#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string>

#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/time_code_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr size_t kMaxReadTextLength = 18;
constexpr size_t kMaxWrittenTextLength = 26;

// Drop-frame time code skips the first two frame numbers of each minute, except in minutes 0, 10, 20 and so
// on.
constexpr int64_t kDropped = 2;
constexpr int64_t kFramesOfFullMinute = 1800;
constexpr int64_t kFramesOfDropMinute = kFramesOfFullMinute - kDropped;
constexpr int64_t kFramesOfTenMinutes = 10 * kFramesOfDropMinute + kDropped;

/// The parts of a time code. `frame` can also be the index of a frame in the whole animation. All other parts
/// are then 0.
struct TimeCode {
    int64_t hour = 0;
    int64_t minute = 0;
    int64_t second = 0;
    int64_t frame = 0;
    int64_t field = 0;
};

KTime ComposeDropFrame(const TimeCode& code, const KTimeModeLengths& lengths)
{
    const int64_t tens = code.minute / 10;
    const int64_t minute = code.minute - 10 * tens;
    int64_t frames;
    if (minute == 0) {
        frames = code.second * 30 + code.frame;
    } else {
        const int64_t frame = std::max<int64_t>(code.second == 0 ? code.frame - kDropped : code.frame, 0);
        const int64_t second = code.second >= 1 ? 30 * code.second - kDropped : 28 * code.second;
        frames = (minute - 1) * kFramesOfDropMinute + kFramesOfFullMinute + frame + second;
    }
    const int64_t fields = (tens + code.hour * 6) * (2 * kFramesOfTenMinutes) + code.field;
    return KTime(fields) * lengths.mHalfFrame + KTime(frames) * lengths.mFrame;
}

KTime Compose(const TimeCode& code, int mode, const KTimeModeLengths& lengths, int64_t customFrame)
{
    const int64_t seconds = (code.hour * 60 + code.minute) * 60 + code.second;
    switch (mode) {
        case KTime::eRateCustom:
            return KTime(seconds) * KTime::kSecondTicks + KTime(code.frame) * customFrame;
        case KTime::eRate23976:
            return KTime(seconds) * lengths.mSecond + KTime(code.frame) * lengths.mFrame +
                   KTime(code.field) * lengths.mHalfFrame + KTime((code.frame + 1) / 2);
        default:
            break;
    }
    switch (lengths.mKind) {
        case KTimeCodeKind::Plain:
            return KTime(seconds * lengths.mRate + code.frame) * lengths.mFrame;
        case KTimeCodeKind::WithFields:
            return KTime(code.field + (seconds * lengths.mRate + code.frame) * 2) * lengths.mHalfFrame;
        case KTimeCodeKind::DropFrame:
            break;
    }
    return ComposeDropFrame(code, lengths);
}

int ClampToInt(int64_t value)
{
    return int(std::clamp<int64_t>(value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

/// Converts the decimals of a frame number to hundredths of a frame: "5" to 50, and "125" to 12.
int64_t ParseResidual(const std::string& token)
{
    int64_t residual = ParseInt64(token.c_str());
    while (residual > 99 || residual < -99) residual /= 10;
    return token.size() < 2 ? residual * 10 : residual;
}

/// Removes the next token from `text` and stores it in `token`. Returns false if `text` contains only
/// delimiters.
bool TakeToken(std::string& text, const char* delimiters, std::string& token)
{
    const size_t begin = text.find_first_not_of(delimiters);
    if (begin == std::string::npos) return false;
    const size_t end = std::min(text.find_first_of(delimiters, begin), text.size());
    token = text.substr(begin, end - begin);
    text.erase(0, end);
    return true;
}

/// Reads a whole number. There can be white space before and after its sign. Returns false if there is no
/// number.
bool ParseFrameCount(const char* text, int64_t& count, bool& isNegative)
{
    const char* const blanks = " \t\n\v\f\r";
    text += std::strspn(text, blanks);
    isNegative = *text == '-';
    if (*text == '-' || *text == '+') ++text;
    text += std::strspn(text, blanks);
    if (*text < '0' || *text > '9') return false;
    count = ParseInt64((std::string(isNegative ? "-" : "") + text).c_str());
    return true;
}

/// Formats a number with leading zeros, so that it has at least `digits` characters, including a minus sign.
std::string Digits(int64_t number, int digits)
{
    char text[24];
    std::snprintf(text, sizeof text, "%0*lld", digits, static_cast<long long>(number));
    return text;
}

std::string TimeCodeText(const KTime& time, int info, int mode, double frameRate)
{
    std::string text;
    int64_t hour, minute, second, frame, field, residual;
    if (info >= 1 && info <= 6 &&
        time.GetTime(hour, minute, second, frame, field, residual, mode, frameRate)) {
        const bool isMinusInfinite = time.Get() <= KTime::kMinusInfiniteTicks;
        if (info >= 5 && (isMinusInfinite || time.Get() == KTime::kInfiniteTicks))
            return std::string(isMinusInfinite ? "- " : "") + "---:--:--.--" + (info == 6 ? " (--)" : "");
        text = Digits(hour, 3);
        if (info >= 2) text += ":" + Digits(minute, 2);
        if (info >= 3) text += ":" + Digits(second, 2);
        if (info >= 4) text += "." + Digits(frame, 2);
        if (info == 5 && residual != 0) text += "*";
        if (info == 6) text += " (" + Digits(residual, 2) + ")";
    }
    if (time < KTime(0)) text.replace(0, 1, "-");
    return text;
}

std::string FrameCountText(const KTime& time, int info, int mode, double frameRate)
{
    if (info < 1 || info > 6) return "";
    if (time.Get() <= KTime::kMinusInfiniteTicks || time.Get() == KTime::kInfiniteTicks)
        return std::string(info < 5          ? ""
                           : time < KTime(0) ? "- "
                                             : "  ") +
               "---" + (info == 6 ? " (--)" : "");

    const int64_t residual = info < 5 ? 0 : time.GetResidual(KTime::ETimeMode(mode), frameRate);
    std::string text;
    if (time < KTime(0)) text = info == 5 && residual == 0 ? "-" : "- ";
    text += Digits(std::abs(time.GetFrame(true, KTime::ETimeMode(mode), frameRate)), 1);
    if (info == 5 && residual != 0) text += "*";
    if (info == 6) text += " (" + Digits(residual, 2) + ")";
    return text;
}

}  // namespace

bool KTime::GetTime(int64_t& hour, int64_t& minute, int64_t& second, int64_t& frame, int64_t& field,
                    int64_t& residual, int mode, double frameRate) const
{
    const KTimeModeLengths* lengths = FindTimeModeLengths(mode);
    if (!lengths) return false;

    const int64_t frameLength =
        lengths->mFrame ? lengths->mFrame : GetOneFrameValue(ETimeMode(mode), frameRate);
    int64_t rest = mTicks % lengths->mHour;
    hour = mTicks / lengths->mHour;
    if (rest < 0) {
        rest += lengths->mHour;
        --hour;
    }
    if (lengths->mKind == KTimeCodeKind::DropFrame) {
        const int64_t tens = rest / (kFramesOfTenMinutes * frameLength);
        rest -= tens * kFramesOfTenMinutes * frameLength;
        const int64_t dropped = kDropped * frameLength;
        rest += (rest - dropped) / (kFramesOfDropMinute * frameLength) * dropped;
        minute = rest / (kFramesOfFullMinute * frameLength);
        rest -= minute * kFramesOfFullMinute * frameLength;
        minute += 10 * tens;
    } else {
        minute = rest / lengths->mMinute;
        rest -= minute * lengths->mMinute;
    }
    second = rest / lengths->mSecond;
    rest -= second * lengths->mSecond;
    frame = rest / frameLength;
    rest -= frame * frameLength;
    if (lengths->mKind == KTimeCodeKind::Plain) {
        field = 0;
        residual = rest * 100 / frameLength;
    } else {
        field = rest / lengths->mHalfFrame;
        residual = (rest - field * lengths->mHalfFrame) * 100 / frameLength + 50 * field;
    }
    return true;
}

int64_t KTime::GetHour(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (cumulative) return mTicks / kHourTicks;
    int64_t hour, minute, second, frame, field, residual;
    return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? hour : 0;
}

int64_t KTime::GetMinute(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (cumulative) return mTicks / kMinuteTicks;
    int64_t hour, minute, second, frame, field, residual;
    return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? minute : 0;
}

int64_t KTime::GetSecond(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (cumulative) return mTicks / kSecondTicks;
    int64_t hour, minute, second, frame, field, residual;
    return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? second : 0;
}

int64_t KTime::GetResidual(ETimeMode mode, double frameRate) const
{
    int64_t hour, minute, second, frame, field, residual;
    return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? residual : 0;
}

void KTime::SetTime(int hour, int minute, int second, int frame, int field, int mode, double frameRate)
{
    const KTimeModeLengths* lengths = FindTimeModeLengths(mode);
    if (!lengths) return;
    const int64_t customFrame = lengths->mFrame ? 0 : GetOneFrameValue(ETimeMode(mode), frameRate);
    const int knownMode = mode == eRateDefault ? GetGlobalTimeMode() : mode;
    *this = Compose({hour, minute, second, frame, field}, knownMode, *lengths, customFrame);
}

void KTime::SetTime(int hour, int minute, int second, int frame, int field, int residual, int mode,
                    double frameRate)
{
    SetTime(hour, minute, second, frame, field, mode, frameRate);
    if (residual == 0 || !FindTimeModeLengths(mode)) return;
    KTime hundredfold;
    hundredfold.SetTime(0, 0, 0, residual, 0, mode, frameRate);
    *this += (hundredfold + KTime(99)) / KTime(100);
}

KTime KTime::GetFramedTime(bool round) const
{
    const ETimeMode mode = GetGlobalTimeMode();
    const KTimeModeLengths& lengths = *FindTimeModeLengths(mode);
    const int64_t customFrame = lengths.mFrame ? 0 : GetOneFrameValue(eRateDefault, 0.0);
    const KTime start = Compose({0, 0, 0, GetFrame(true), 0}, mode, lengths, customFrame);
    const KTime next = start + Compose({0, 0, 0, 1, 0}, mode, lengths, customFrame);
    // Near the end of the range of `KTime`, `next` can wrap around and be before `start`.
    return round && next > start && *this - start >= next - *this ? next : start;
}

char* KTime::GetTimeString(char* text, int info, int mode, int protocol, double frameRate) const
{
    if (protocol == eProtocolGlobal) protocol = gsGlobalTimeProtocol;
    const std::string result = protocol == eProtocolTimeCode ? TimeCodeText(*this, info, mode, frameRate)
                                                             : FrameCountText(*this, info, mode, frameRate);
    // Truncate strings that don't fit. Strings are too long only at custom rates of 100 million frames per
    // second or more, but a file can contain such a rate.
    text[result.copy(text, kMaxWrittenTextLength)] = '\0';
    return text;
}

void KTime::SetTimeString(const char* text, int mode, int protocol, double frameRate)
{
    const size_t size = text ? std::strlen(text) : 0;
    if (size < 1 || size > kMaxReadTextLength || !FindTimeModeLengths(mode)) return;
    if (protocol == eProtocolGlobal) protocol = gsGlobalTimeProtocol;
    std::string rest = text;
    std::string token;

    if (protocol == eProtocolTimeCode) {
        const auto colons =
            std::count(rest.begin(), rest.end(), ':') + std::count(rest.begin(), rest.end(), ';');
        // The number of parts that are separated by dots.
        const auto partCount = std::count(rest.begin(), rest.end(), '.') + 1;
        const bool startsWithFrame = rest[0] == '.' && colons == 0;
        int64_t residual = 0;
        if (const size_t bracket = rest.find('('); bracket != std::string::npos) {
            std::string inside = rest.substr(bracket);
            if (TakeToken(inside, "()", token)) residual = ParseInt64(token.c_str());
            rest.erase(bracket);
        }
        const auto parsePart = [&rest, &token](bool isThere) {
            return isThere && TakeToken(rest, ":;.", token) ? ClampToInt(ParseInt64(token.c_str())) : 0;
        };
        const int hour = parsePart(colons > 1);
        const int minute = parsePart(colons > 0);
        const int second = parsePart(!startsWithFrame);
        const int frame = parsePart(partCount > 1);
        if (partCount > 2 && TakeToken(rest, ":;.", token)) residual += ParseResidual(token);
        SetTime(hour, minute, second, frame, 0, ClampToInt(residual), mode, frameRate);
        return;
    }

    size_t cut = rest.find('(');
    if (cut == std::string::npos) cut = rest.find('.');
    int64_t residual = 0;
    int64_t count = 0;
    bool isNegative = false;
    const bool isBracket = cut != std::string::npos && rest[cut] == '(';
    if (cut != std::string::npos) {
        std::string behind = rest.substr(cut);
        if (TakeToken(behind, "().", token)) residual = ParseResidual(token);
        rest.erase(cut);
    }
    if (cut != 0 && !ParseFrameCount(rest.c_str(), count, isNegative)) return;
    // In negative times, the hundredths count forward from the previous whole frame: "- 60 (75)" means frame
    // -60.25, which is 75 hundredths after frame -61.
    if (isNegative && residual != 0 && (count == 0 || isBracket)) residual += residual > 0 ? -100 : 100;

    KTime one;
    one.SetTime(0, 0, 0, 1, 0, mode, frameRate);
    KTime part;
    part.SetTime(0, 0, 0, 0, 0, int(residual), mode, frameRate);
    *this = KTime(count) * one + part;
}

}  // namespace zemsdk_vq_infra
