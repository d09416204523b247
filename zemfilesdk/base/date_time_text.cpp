// Converts date and time values to strings and back.

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <limits>
#include <string>
#include <vector>

#include "zemfilesdk/base/date_time.h"
#include "zemfilesdk/base/number_text.h"

namespace zemsdk_vq_infra {

namespace {

/// How a time at a certain rate is written: the character before the frame, the number of digits of the
/// frame, and an abbreviation of the rate.
struct RateText {
    int rate;
    char mark;
    int digits;
    const char* label;
};

// Searched in both directions: `GetRateText` looks up by rate to write, and `GetRateFromChar` by
// mark to read. So each mark must be unique, except the space, which the entry for `eRate23976`
// shares with `kOtherRateText` and which the reading side skips.
constexpr RateText kRateTexts[] = {
    {KTime::eRate30, '\'', 2, "FRM"},      {KTime::eRateNtscDrop, ';', 2, "DF "},
    {KTime::eRateNtscFull, ':', 2, "NDF"}, {KTime::eRate25, ',', 2, "PAL"},
    {KTime::eRate1000, '.', 3, "MS "},     {KTime::eRate23976, ' ', 2, "DF"},
};
// Used for a rate that the table lacks. Its mark also has a meaning when text is read: a space
// before the frame states no rate.
constexpr RateText kOtherRateText = {0, ' ', 2, "???"};

const RateText& GetRateText(int rate)
{
    for (const RateText& text : kRateTexts)
        if (text.rate == rate) return text;
    return kOtherRateText;
}

// Cuts the result at 127 characters. The arguments reach `snprintf` unconverted, so their types
// must match the format exactly.
template <class... Arguments>
KString Print(const char* format, Arguments... arguments)
{
    char text[128];
    std::snprintf(text, sizeof text, format, arguments...);
    return KString(text);
}

}  // namespace

// Collects the runs of digits and lets their count decide the kind: 4 are a time, 5 a span with
// days, 7 a date and time. "2005/01/31 10:20:30,12" has seven numbers, and the comma before the 12
// selects `eRate25`. The other separators aren't checked.
void KDateTime::Set(const char* text)
{
    const std::string whole = text ? text : "";
    std::vector<int> numbers;
    char mark = '\0';  // The character before the last number.
    for (size_t i = 0; i < whole.size();) {
        if (whole[i] < '0' || whole[i] > '9') {
            ++i;
            continue;
        }
        // Overwritten for each number, so after the loop it belongs to the last one, the frame.
        mark = i > 0 ? whole[i - 1] : '\0';
        const size_t end = std::min(whole.find_first_not_of("0123456789", i), whole.size());
        const int64_t value = ParseInt64(whole.substr(i, end - i).c_str());
        // A value above the range of `int` becomes the largest `int` instead of wrapping in the
        // cast.
        numbers.push_back(int(std::min<int64_t>(value, std::numeric_limits<int>::max())));
        i = end;
    }

    constexpr size_t kTimeParts = 4, kSpanParts = 5, kDateParts = 7;
    const size_t count = numbers.size();
    Reset(count == kTimeParts ? TIME_ONLY : count == kSpanParts ? TIME_SPAN : DATE_TIME, kOwnRate);
    if (count != kTimeParts && count != kSpanParts && count != kDateParts) {
        mIsValid = false;
        mLastError = "Invalid text - KDateTime::Set";
        return;
    }
    // The last four numbers are the time in all three forms; with seven numbers they start at
    // index 3. This must follow the check of `count`, because with fewer than four numbers the
    // pointer would lie before the array.
    const int* const time = numbers.data() + count - kTimeParts;
    // A space must not reach `GetRateFromChar`, which would report it as an error. So "10:20:30
    // 12" is read at `mRate`.
    const int rate = mark == kOtherRateText.mark ? mRate : GetRateFromChar(mark);
    // For an unknown mark, `GetRateFromChar` still returns a usable rate, so only `mLastError`
    // shows the failure.
    if (!mLastError.IsEmpty()) {
        mIsValid = false;
    } else if (count == kTimeParts) {
        Set(time[0], time[1], time[2], time[3], rate);
    } else if (count == kSpanParts) {
        Set(numbers[0], time[0], time[1], time[2], time[3], rate);
        // Only a minus sign in the very first place counts. With a space before it, the span is
        // positive.
        if (whole[0] == '-') mSign = -1;
    } else if (ValidateDate(numbers[0], numbers[1], numbers[2])) {
        Set(numbers[0], numbers[1], numbers[2], time[0], time[1], time[2], time[3], rate);
    } else {
        mIsValid = false;
    }
}

// Reads four bytes in the order hour, minute, second, frame. 0x59 gives 59, 0x5A gives 5, and 0xA5
// gives 0.
void KDateTime::SetBCD(const unsigned char* bcd, int rate)
{
    int parts[4];
    for (int i = 0; i < 4; ++i) {
        // A half byte above 9 isn't a digit, so the number ends before it.
        const int tens = bcd[i] >> 4, units = bcd[i] & 15;
        parts[i] = tens > 9 ? 0 : units > 9 ? tens : 10 * tens + units;
    }
    Set(parts[0], parts[1], parts[2], parts[3], rate);
}

int KDateTime::GetRateFromChar(char c) const
{
    // Cleared first, because callers detect an unknown character by a non-empty `mLastError`.
    mLastError.Empty();
    for (const RateText& text : kRateTexts)
        if (text.mark == c && c != kOtherRateText.mark) return text.rate;
    mLastError = " Unknown rate - KDateTime error: GetRateFromChar";
    return KTime::eRate1000;
}

KString KDateTime::GetTimeString(int rate) const
{
    if (!mIsValid) return KString();
    mLastError.Empty();
    if (rate == kOwnRate) rate = mRate;
    Parts parts;
    if (!GetParts(rate, parts)) {
        mLastError = "Unknown rate - KDateTime error: GetTimeString";
        return KString("99:99:99:99");
    }
    const RateText& text = GetRateText(rate);
    // `%0*d` takes its width from `digits`: frame 7 becomes "07" at two digits and "007" at
    // `eRate1000`. The casts are needed because `%d` reads an `int`.
    return Print("%02d:%02d:%02d%c%0*d", int(parts.hour), int(parts.minute), int(parts.second), text.mark,
                 text.digits, int(parts.frame));
}

KString KDateTime::GetNormalTimeString() const
{
    return GetTimeString().Left(std::strlen("00:00:00"));
}

KString KDateTime::GetTimeStringWithRateDesc(bool, int rate) const
{
    if (!mIsValid) return KString();
    return GetTimeString(rate) + GetRateText(rate == kOwnRate ? mRate : rate).label;
}

KString KDateTime::GetDateString(int) const
{
    if (!mIsValid) return KString();
    mLastError.Empty();
    int year, month, day;
    if (GetDate(year, month, day)) return Print("%04d/%02d/%02d", year, month, day);
    // A span has no calendar date, so its days are written instead: 3 days backwards give "-03".
    if (mKind == TIME_SPAN) return Print(mSign < 0 ? "-%02d" : "%02d", GetDay());
    mLastError = "unknown date type (NEVER APPEND) - KDateTime error: GetDateString ";
    return KString();
}

KString KDateTime::GetDateTimeString(int rate) const
{
    // An invalid object also takes this path and gets the empty string from `GetTimeString`.
    if (!mIsValid || mKind == TIME_ONLY) return GetTimeString(rate);
    // Call `GetDateString` first, because it clears the last error. Otherwise an error from `GetTimeString`
    // would be lost.
    const KString date = GetDateString();
    return date + " " + GetTimeString(rate);
}

KString KDateTime::GetDateTimeStringWithRateDesc(bool, int rate) const
{
    if (!mIsValid) return KString();
    return GetDateTimeString(rate) + GetRateText(rate == kOwnRate ? mRate : rate).label;
}

KString KDateTime::GetKTimeTimeString(int info) const
{
    if (!mIsValid) return KString();
    char text[32];
    return KString(mTime.GetTimeString(text, info, mRate, KTime::eProtocolTimeCode));
}

KString KDateTime::GetBCDTimeString() const
{
    Parts parts;
    if (!GetParts(mRate, parts)) return KString();
    // Packs the last two decimal digits into one byte: 59 becomes 0x59, and 123 becomes 0x23.
    const auto encode = [](int64_t value) { return char(value / 10 % 10 << 4 | value % 10); };
    const char bytes[] = {encode(parts.hour), encode(parts.minute), encode(parts.second), encode(parts.frame),
                          '\0'};
    // The size is passed explicitly because a part that is 0 encodes to a zero byte, which would
    // otherwise look like the end of the text.
    return KString(bytes, sizeof bytes);
}

}  // namespace zemsdk_vq_infra
