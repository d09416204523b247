/*
 * Stores a date, a duration or a time of day as a sign, a date in seconds and a time in ticks, and
 * calculates with it. The `Set` functions call `Reset`, directly or through another `Set`, and
 * then fill the fields from an `Amount` or from the system clock. The arithmetic operators turn
 * their operands into amounts, calculate in 128 bits, and let `With` store the result in a copy.
 * Steps of days or less use these operators, whereas steps of months and years rebuild the date
 * from its calendar parts. Failures leave a message in `mLastError`, which even const functions
 * can change.
 */
#include "zemfilesdk/base/date_time.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <ctime>
#include <limits>

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/base/local_time.h"
#include "zemfilesdk/platform/clock.h"

namespace zemsdk_vq_infra {

namespace {

using WideTicks = KInt128;

constexpr int64_t kSecondsOfDay = 86400;
// Keeps the number of days within an `int`, which `GetDay` returns. In seconds, this is about
// 1.9e14, so it also fits easily in `mDate`.
constexpr int kMaxDays = std::numeric_limits<int>::max();
constexpr int kFirstYear = 1970;
constexpr int kLastYear = 2036;
constexpr int kKindCount = 3;
constexpr int kNoKind = -1;

// Any other rate, even an unknown one, counts as matching the clock, so a date can keep it.
bool KeepsStepWithClock(int rate)
{
    return rate != KTime::eRate30Drop && rate != KTime::eRateNtscFull;
}

int Absolute(int value)
{
    // The smallest `int` has no positive counterpart, and `std::abs` is undefined for it. So it
    // becomes the largest `int`, which is one less than its true size.
    return value == std::numeric_limits<int>::min() ? std::numeric_limits<int>::max() : std::abs(value);
}

int64_t Absolute(int64_t value)
{
    return value == std::numeric_limits<int64_t>::min() ? std::numeric_limits<int64_t>::max()
                                                        : std::abs(value);
}

WideTicks TicksOfSeconds(double seconds)
{
    KTime time;
    time.SetSecondDouble(seconds);
    // `kInfiniteTicks` is taken as a sign that the seconds don't fit in a `KTime`. In that case,
    // the whole seconds are multiplied in 128 bits, and only the fraction goes through `KTime`.
    if (time != KTime(KTime::kInfiniteTicks)) return time.Get();
    double whole = 0;
    time.SetSecondDouble(std::modf(seconds, &whole));
    return WideTicks(KTime::TicksFromDouble(whole)) * KTime::kSecondTicks + time.Get();
}

int DaysOfMonth(int year, int month)
{
    static constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    // The rule for full centuries isn't needed, because callers pass only years near the range
    // from 1970 to 2036, and 2000 was a leap year. `month` must be from 1 to 12, because it
    // selects the array element.
    return month == 2 && year % 4 == 0 ? 29 : kDays[month - 1];
}

tm Midnight(int year, int month, int day)
{
    // The zeros include `tm_isdst`, so `mktime` takes the parts as standard time unless the caller
    // changes this field.
    tm parts = {};
    parts.tm_year = year - 1900;
    parts.tm_mon = month - 1;
    parts.tm_mday = day;
    return parts;
}

/// Converts a local time to seconds since 1970 in UTC, and completes `parts`, like `mktime`. On Windows,
/// `mktime` fails for times before 1970 and after 3000.
int64_t ToSeconds(tm& parts)
{
    constexpr int kYearsPerCycle = 400;
    constexpr int64_t kSecondsPerCycle = 146'097 * kSecondsOfDay;
    const tm original = parts;
    const int64_t seconds = std::mktime(&parts);
    // -1 is also the correct result for the last second before 1970. The calculation below then
    // returns -1 again, so this case needs no special treatment.
    if (seconds != -1) return seconds;
    // The calendar repeats every 400 years. So calculate with a year from 1971 to 2769.
    const int cycles = (2370 - (original.tm_year + 1900)) / kYearsPerCycle;
    parts = original;
    // For example, 1900 gives 470 / 400 = 1 cycle and is calculated as 2300, and 3000 gives -630 /
    // 400 = -1 cycle and is calculated as 2600. A cycle has 146097 days, which are exactly 20871
    // weeks, so `tm_wday` is also correct.
    parts.tm_year += cycles * kYearsPerCycle;
    const int64_t shifted = std::mktime(&parts);
    parts.tm_year -= cycles * kYearsPerCycle;
    return shifted - cycles * kSecondsPerCycle;
}

}  // namespace

/// The signed value of a `KDateTime`: the sum of `date`, which is in seconds, and `ticks`. The ticks have 128
/// bits, so that additions and multiplications can't overflow.
struct KDateTime::Amount {
    int64_t date;
    WideTicks ticks;
};

KDateTime::KDateTime()
{
    Set();
}

KDateTime::~KDateTime() = default;

// An `int` as the first argument is a kind. To pass ticks together with a rate, use an `int64_t`,
// which selects another overload.
KDateTime::KDateTime(int kind, int rate)
{
    Set(kind, rate);
}

KDateTime::KDateTime(int hour, int minute, int second, int frame, int rate)
{
    Set(hour, minute, second, frame, rate);
}

KDateTime::KDateTime(int day, int hour, int minute, int second, int frame, int rate)
{
    Set(day, hour, minute, second, frame, rate);
}

KDateTime::KDateTime(int year, int month, int day, int hour, int minute, int second, int frame, int rate)
{
    Set(year, month, day, hour, minute, second, frame, rate);
}

KDateTime::KDateTime(double seconds, int kind, int rate)
{
    Set(seconds, kind, rate);
}

KDateTime::KDateTime(KTime time, int rate)
{
    Set(time, rate);
}

KDateTime::KDateTime(int64_t ticks, int rate)
{
    Set(ticks, rate);
}

KDateTime::KDateTime(int64_t date, int64_t ticks, int kind, int rate)
{
    Set(date, ticks, kind, rate);
}

KDateTime::KDateTime(int64_t date, KTime time, int kind, int rate)
{
    Set(date, time, kind, rate);
}

KDateTime::KDateTime(const char* text)
{
    Set(text);
}

/// Makes the value valid, sets it to 0, and clears the last error.
void KDateTime::Reset(int kind, int rate)
{
    mIsValid = true;
    mKind = kind;
    // With `kOwnRate`, a new object keeps the default rate `eRate30`, and an existing one keeps
    // its current rate.
    if (rate != kOwnRate) mRate = rate;
    mTime = KTime(0);
    mDate = 0;
    // `SetAmount` relies on this: it changes the sign only for negative durations, and then
    // multiplies by it.
    mSign = 1;
    mLastError.Empty();
}

KDateTime::Amount KDateTime::GetAmount() const
{
    if (mKind != TIME_SPAN) return {GetDateOnly(), GetTimeOnly()};
    // `mDate` counts each whole day of a long duration as 86400 seconds, but at some rates a day
    // has another length in ticks. So convert the number of days, not the seconds.
    return {0, WideTicks(GetDateOnly() / kSecondsOfDay) * GetDayLength().Get() + GetTimeOnly()};
}

/// Sets the value to `amount`. Call `Reset` first to set the kind of the value, because the kind determines
/// how the amount is stored.
void KDateTime::SetAmount(Amount amount)
{
    switch (mKind) {
        case DATE_TIME:
            mDate = amount.date;
            // `AdjustDate` works on `mDate`, so the date must be set first. The time that it cuts
            // off moves to the ticks. For example, a date one hour after midnight with ticks for 2
            // hours becomes 3:00 on that day.
            amount.ticks += AdjustDate().Get();
            // If the date is invalid, stop here, so that the message and the date of 0 from
            // `AdjustDate` remain.
            if (mIsValid) AdjustTime({mDate, amount.ticks});
            break;
        case TIME_SPAN:
            amount.ticks += WideTicks(amount.date) * KTime::kSecondTicks;
            // A duration is stored as a sign and a size. For example, -90 seconds become `mSign`
            // -1 and an `mTime` of 90 seconds.
            if (amount.ticks < 0) mSign = -1;
            amount.ticks *= mSign;
            // A duration that fits is stored entirely in `mTime`, even if it has many days, and
            // `mDate` stays 0 from `Reset`. Only a longer one is divided into whole days and a
            // rest.
            if (amount.ticks <= KTime::kInfiniteTicks)
                mTime = int64_t(amount.ticks);
            else
                AdjustTime({0, amount.ticks});
            break;
        case TIME_ONLY:
            AdjustTime({0, amount.ticks});
            break;
        default:
            mIsValid = false;
            mLastError = "Wrong type - KDateTime::Set";
            break;
    }
}

/// Returns the sum of the absolute values of the parts. Adds whole days separately, because a `KTime` is
/// limited to six years.
KDateTime::Amount KDateTime::Compose(int days, int hour, int minute, int second, int frame) const
{
    KTime time;
    time.SetTime(Absolute(hour) % 24, Absolute(minute), Absolute(second), Absolute(frame), 0, mRate);
    // Hours above 23 become days here. For example, 50 hours give 2 days and 2 hours. The minutes,
    // seconds and frames aren't limited, and remain part of `time`.
    const WideTicks allDays = WideTicks(Absolute(days)) + Absolute(hour) / 24;
    return {0, allDays * GetDayLength().Get() + Absolute(time.Get())};
}

void KDateTime::Set()
{
    // Unlike `Set(kind, rate)`, this keeps the kind `DATE_TIME` even if the rate doesn't match the
    // clock.
    Reset(DATE_TIME, kOwnRate);
    SetToTimeNow();
}

void KDateTime::Set(int kind, int rate)
{
    Reset(kind, rate);
    if (mKind == DATE_TIME && !IsSyncWithClock()) mKind = TIME_ONLY;
    SetToTimeNow();
}

void KDateTime::Set(int hour, int minute, int second, int frame, int rate)
{
    Reset(TIME_ONLY, rate);
    SetAmount(Compose(0, hour, minute, second, frame));
}

void KDateTime::Set(int day, int hour, int minute, int second, int frame, int rate)
{
    Reset(TIME_SPAN, rate);
    SetAmount(Compose(day, hour, minute, second, frame));
    // The amount from `Compose` isn't negative, so the sign must be set after `SetAmount`. For
    // example, 1 day and -2 hours become a duration of -26 hours.
    if (day < 0 || hour < 0 || minute < 0 || second < 0 || frame < 0) mSign = -1;
}

void KDateTime::Set(int year, int month, int day, int hour, int minute, int second, int frame, int rate)
{
    Reset(DATE_TIME, rate);
    if (!IsSyncWithClock()) mRate = KTime::eRate30;
    year = Absolute(year);
    month = Absolute(month);
    day = Absolute(day);
    if (!ValidateDate(year, month, day)) {
        Set();
        return;
    }
    // The time can be longer than a day. `AdjustTime` then moves the date, so hour 25 becomes 1:00
    // on the next day.
    AdjustTime({CalculateDateOnly(year, month, day), Compose(0, hour, minute, second, frame).ticks});
}

void KDateTime::Set(double seconds, int kind, int rate)
{
    Reset(kind, rate);
    if (mKind == DATE_TIME && !IsSyncWithClock()) mKind = TIME_ONLY;
    const double size = std::fabs(seconds);
    switch (mKind) {
        case DATE_TIME:
            mDate = KTime::TicksFromDouble(size);
            // The result isn't needed, because the next line calculates the time of day from
            // `size` and the new midnight. This also keeps the fraction of a second.
            AdjustDate();
            if (mIsValid) AdjustTime({mDate, TicksOfSeconds(size - double(mDate))});
            break;
        case TIME_SPAN:
        case TIME_ONLY:
            SetAmount({0, TicksOfSeconds(size)});
            // `size` has no sign, so a negative duration gets it back here. A time of day doesn't:
            // -3600 seconds become 1:00, not 23:00.
            if (mKind == TIME_SPAN && seconds < 0) mSign = -1;
            break;
        default:
            mLastError = "Wrong Type - KDateTime::Set";
            break;
    }
}

void KDateTime::Set(int64_t date, int64_t ticks, int kind, int rate)
{
    Reset(kind, rate);
    // Only the date loses its sign. Negative ticks are kept, and move a date to an earlier day or
    // count back from midnight for a time of day.
    SetAmount({kind == DATE_TIME ? Absolute(date) : date, ticks});
}

void KDateTime::Set(int64_t date, KTime time, int kind, int rate)
{
    Set(date, time.Get(), kind, rate);
}

void KDateTime::Set(KTime time, int rate)
{
    Set(int64_t(0), Absolute(time.Get()), TIME_ONLY, rate);
}

void KDateTime::Set(int64_t ticks, int rate)
{
    Set(KTime(ticks), rate);
}

bool KDateTime::SetTheTime()
{
    Parts parts;
    kLocalTime time;
    int year, month, day;
    // At the rate `eRate1000`, a frame is a millisecond, so `parts.frame` can be used for
    // `mMillisecond` below.
    if (!GetDate(year, month, day) || !GetParts(KTime::eRate1000, parts)) return false;
    time.mYear = year;
    time.mMonth = month;
    time.mDay = day;
    time.mHour = int32_t(parts.hour);
    time.mMinute = int32_t(parts.minute);
    time.mSecond = int32_t(parts.second);
    time.mMillisecond = int32_t(parts.frame);
    return KLib_SetLocalTime(time);
}

bool KDateTime::SetToTimeNow()
{
    kLocalTime now;
    KLib_GetCurrentLocalTime(now);
    // Call `Reset` before this function. It reads the kind and the validity to decide whether to
    // store a date, and it doesn't set the sign.
    mDate = IsInDateTime() ? CalculateDateOnly(now.mYear, now.mMonth, now.mDay) : 0;
    mTime.SetTime(now.mHour, now.mMinute, now.mSecond, now.mMillisecond, 0, KTime::eRate1000);
    return true;
}

KTime KDateTime::GetDayLength() const
{
    // If the rate is unknown, `SetTime` does nothing, and the day keeps its 24 hours.
    KTime day(24 * KTime::kHourTicks);
    day.SetTime(24, 0, 0, 0, 0, mRate);
    return day;
}

/// Moves the date back to midnight, and returns the time of day that this removes.
KTime KDateTime::AdjustDate()
{
    const platform::LocalTime day = platform::ToLocalTime(mDate);
    // A month of 0 means that `ToLocalTime` couldn't convert the date.
    if (day.month == 0) {
        mIsValid = false;
        mDate = 0;
        mLastError = "Invalid date";
        return KTime(0);
    }
    const int64_t date = mDate;
    mDate = CalculateDateOnly(day.year, day.month, day.day);
    return KTime(date - mDate) * KTime::kSecondTicks;
}

/// Sets the date and the time to `amount`. If the ticks contain whole days, adds these to the date. A time of
/// day has no date, so its whole days are dropped.
void KDateTime::AdjustTime(const Amount& amount)
{
    const int64_t day = GetDayLength().Get();
    // Division rounds toward zero, so subtract 1 if there is a negative remainder. The time then
    // always lies between 0 and the length of a day. For example, -1 hour in a day of 24 hours
    // gives -1 day and 23 hours.
    const WideTicks days = amount.ticks / day - (amount.ticks % day < 0);
    if (mKind != TIME_ONLY && (days > kMaxDays || days < -kMaxDays)) {
        mIsValid = false;
        mDate = 0;
        mLastError = "Invalid day";
        return;
    }
    mDate = mKind == TIME_ONLY ? 0 : amount.date + int64_t(days) * kSecondsOfDay;
    mTime = int64_t(amount.ticks - days * day);
}

int64_t KDateTime::CalculateDateOnly(int year, int month, int day)
{
    // A date is stored as midnight in winter time, even if the day is in summer. `tm_isdst` alone can't
    // select winter time, because it is set in summer in most time zones, but in winter in Dublin. So
    // calculate midnight with both values of `tm_isdst`. The later result is midnight in winter time.
    tm parts = Midnight(year, month, day);
    tm exception = parts;
    exception.tm_isdst = 1;
    // For example, midnight on a July day in Berlin is 23:00 UTC on the day before in winter time,
    // and 22:00 UTC in summer time. The maximum selects 23:00.
    return std::max(ToSeconds(parts), ToSeconds(exception));
}

// Limits each part to its valid range, and returns false if this changed anything. For example, 31
// April becomes 30 April. If several parts are wrong, the message describes the last one.
bool KDateTime::ValidateDate(int& year, int& month, int& day) const
{
    mLastError.Empty();
    const auto clamp = [this](int& value, int low, int high, const char* lowError, const char* highError) {
        if (value < low) mLastError = lowError;
        if (value > high) mLastError = highError;
        value = std::clamp(value, low, high);
    };
    clamp(year, kFirstYear, kLastYear, "Invalid year (<1970)", "Invalid year (>2036)");
    clamp(month, 1, 12, "Invalid month (<1)", "Invalid month (>12)");
    // The year and the month must already be limited here, because they determine the length of
    // the month.
    clamp(day, 1, DaysOfMonth(year, month), "Invalid day (<1)", "Invalid day");
    return mLastError.IsEmpty();
}

bool KDateTime::IsSyncWithClock(int rate) const
{
    return KeepsStepWithClock(rate == kOwnRate ? mRate : rate);
}

// Doesn't change the arguments if it returns false. So `GetYear`, `GetMonth` and `GetDay` start
// with 0, and return it for values without a date.
bool KDateTime::GetDate(int& year, int& month, int& day) const
{
    if (!IsInDateTime()) return false;
    const platform::LocalTime date = platform::ToLocalTime(mDate);
    year = date.year;
    month = date.month;
    day = date.day;
    return true;
}

int KDateTime::GetYear() const
{
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    return year;
}

int KDateTime::GetMonth() const
{
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    return month;
}

int KDateTime::GetDay() const
{
    if (IsInTimeSpan())
        return int(mDate / kSecondsOfDay + mTime.GetHour(false, KTime::ETimeMode(mRate)) / 24);
    int year = 0, month = 0, day = 0;
    GetDate(year, month, day);
    return day;
}

int KDateTime::GetDayOfWeek() const
{
    int year, month, day;
    if (!GetDate(year, month, day)) return 0;
    tm parts = Midnight(year, month, day);
    // At noon, a shift of an hour between winter and summer time can't move the result to another
    // day.
    parts.tm_hour = 12;
    ToSeconds(parts);
    return parts.tm_wday + 1;
}

/// Divides the time into hours, minutes, seconds and frames. If the value is a duration, its whole days
/// aren't included. Returns false if the value is invalid or the rate is unknown.
bool KDateTime::GetParts(int rate, Parts& parts) const
{
    int64_t field, residual;
    if (!mIsValid ||
        !mTime.GetTime(parts.hour, parts.minute, parts.second, parts.frame, field, residual, rate))
        return false;
    // A short duration keeps its days in `mTime`, so its hours can exceed 23. `GetDay` returns the
    // days that this removes.
    if (mKind == TIME_SPAN) parts.hour %= 24;
    return true;
}

// For an invalid value, `GetParts` returns before it writes anything, so the result is the 0 that
// `Parts` starts with. The next functions work in the same way.
int KDateTime::GetHour() const
{
    Parts parts;
    GetParts(mRate, parts);
    return int(parts.hour);
}

int KDateTime::GetMinute() const
{
    Parts parts;
    GetParts(mRate, parts);
    return int(parts.minute);
}

int KDateTime::GetSecond() const
{
    Parts parts;
    GetParts(mRate, parts);
    return int(parts.second);
}

int KDateTime::GetFrame() const
{
    Parts parts;
    GetParts(mRate, parts);
    return int(parts.frame);
}

int KDateTime::GetMilli() const
{
    Parts parts;
    GetParts(KTime::eRate1000, parts);
    return int(parts.frame);
}

int64_t KDateTime::GetFrameCount() const
{
    if (!mIsValid) return 0;
    const auto frames = [this](KTime time) { return KTime(time.GetFrame(true, KTime::ETimeMode(mRate))); };
    const int64_t days = mKind == TIME_SPAN ? mDate / kSecondsOfDay : 0;
    // `KTime` contains numbers of frames here, not ticks. At 25 frames per second, a day has
    // 2,160,000 frames, which are multiplied by the days of a long duration. For a date, only the
    // time of day counts.
    return ((frames(GetDayLength()) * days + frames(mTime)) * mSign).Get();
}

int64_t KDateTime::GetDateOnly() const
{
    return mIsValid && mKind != TIME_ONLY ? mSign * mDate : 0;
}

int64_t KDateTime::GetTimeOnly() const
{
    return GetKTime().Get();
}

int64_t KDateTime::GetNanoTime() const
{
    return GetKTime().Get();
}

KTime KDateTime::GetKTime() const
{
    return mIsValid ? mTime * mSign : KTime(0);
}

double KDateTime::GetTime() const
{
    // The whole days in `mDate` count as 86400 seconds each, whatever the rate.
    return mIsValid ? mSign * (double(mDate) + mTime.GetSecondDouble()) : 0.0;
}

double KDateTime::GetInMilli() const
{
    return GetTime();
}

double KDateTime::GetTimeNow()
{
    Set();
    return GetTime();
}

KDateTime KDateTime::Fail(const char* error) const
{
    // Set the message before copying, so that both the left operand and the result have it.
    mLastError = error;
    return *this;
}

KDateTime KDateTime::With(const Amount& amount, int kind) const
{
    // The copy provides the rate, while `Reset` and `SetAmount` replace the other fields. The
    // operand doesn't change.
    KDateTime result(*this);
    result.Reset(kind, mRate);
    result.SetAmount(amount);
    return result;
}

KDateTime KDateTime::operator+(const KDateTime& other) const
{
    // The row is the kind of the left operand, and the column that of the right one, in the order
    // of `EKind`. Two times of day give a time of day, so 23:00 plus 2:00 is 1:00.
    static constexpr int kKinds[kKindCount][kKindCount] = {{kNoKind, DATE_TIME, DATE_TIME},
                                                           {DATE_TIME, TIME_SPAN, TIME_SPAN},
                                                           {DATE_TIME, TIME_SPAN, TIME_ONLY}};
    if (!mIsValid || !other.mIsValid) return *this;
    // The kind can be any `int` that was passed to a constructor or `Set`, so check it before
    // using it as an index.
    if (mKind < 0 || mKind >= kKindCount || other.mKind < 0 || other.mKind >= kKindCount)
        return Fail("unknown date type (NEVER APPEND) - KDateTime error: operator + ");
    const int kind = kKinds[mKind][other.mKind];
    if (kind == kNoKind) return Fail("cannot add two DATE_TIME - KDateTime error: operator + ");
    const Amount a = GetAmount(), b = other.GetAmount();
    return With({a.date + b.date, a.ticks + b.ticks}, kind);
}

KDateTime KDateTime::operator-(const KDateTime& other) const
{
    static constexpr int kKinds[kKindCount][kKindCount] = {
        {TIME_SPAN, DATE_TIME, DATE_TIME}, {kNoKind, TIME_SPAN, TIME_SPAN}, {kNoKind, TIME_SPAN, TIME_ONLY}};
    if (!mIsValid || !other.mIsValid) return *this;
    if (mKind < 0 || mKind >= kKindCount || other.mKind < 0 || other.mKind >= kKindCount)
        return Fail("unknown date type (NEVER APPEND) - KDateTime error: operator - ");
    const int kind = kKinds[mKind][other.mKind];
    if (kind == kNoKind)
        return Fail(mKind == TIME_SPAN
                        ? "cannot sub a DATE_TIME from a TIME_SPAN - KDateTime error: operator - "
                        : "cannot subtract a DATE_TIME from a TIME_ONLY - KDateTime error: operator - ");
    const Amount a = GetAmount(), b = other.GetAmount();
    // The date and the ticks are subtracted separately, and can have different signs. For example,
    // 3 January 6:00 minus 1 January 18:00 gives 172800 seconds and -12 hours, which `SetAmount`
    // combines to 36 hours.
    return With({a.date - b.date, a.ticks - b.ticks}, kind);
}

KDateTime KDateTime::operator*(int factor) const
{
    if (!mIsValid) return *this;
    if (mKind == DATE_TIME) return Fail("cannot multiply a DATE_TIME - KDateTime error: operator * ");
    // A time of day drops its whole days again, so 10:00 times 3 is 30 hours, which become 6:00.
    return With({0, GetAmount().ticks * factor}, mKind);
}

KDateTime KDateTime::operator/(int divisor) const
{
    if (!mIsValid || divisor == 0) return *this;
    if (mKind == DATE_TIME) return Fail("cannot divide a DATE_TIME - KDateTime error: operator / ");
    // The division drops fractions of a tick.
    return With({0, GetAmount().ticks / divisor}, mKind);
}

KDateTime& KDateTime::operator++()
{
    IncrFrame(1);
    return *this;
}

KDateTime& KDateTime::operator--()
{
    DecrFrame(1);
    return *this;
}

bool KDateTime::operator==(const KDateTime& other) const
{
    return mIsValid == other.mIsValid && mSign == other.mSign && mDate == other.mDate && mTime == other.mTime;
}

bool KDateTime::operator!=(const KDateTime& other) const
{
    return mIsValid != other.mIsValid || mSign != other.mSign || *this < other || other < *this;
}

bool KDateTime::operator<(const KDateTime& other) const
{
    const int64_t date = GetDateOnly(), otherDate = other.GetDateOnly();
    // A duration has a date only if it is too long for `mTime`, so comparing the dates first is
    // also correct for durations. Both parts include the sign, so of two negative durations, the
    // longer one is less.
    return date != otherDate ? date < otherDate : GetKTime() < other.GetKTime();
}

bool KDateTime::operator<=(const KDateTime& other) const
{
    return !(other < *this);
}

bool KDateTime::operator>(const KDateTime& other) const
{
    return other < *this;
}

bool KDateTime::operator>=(const KDateTime& other) const
{
    return !(*this < other);
}

// Five integers before the rate create a duration, which keeps the sign of `days`. So -2 goes back
// two days.
void KDateTime::IncrDay(int days)
{
    *this = *this + KDateTime(days, 0, 0, 0, 0, mRate);
}

void KDateTime::DecrDay(int days)
{
    *this = *this - KDateTime(days, 0, 0, 0, 0, mRate);
}

void KDateTime::StepTime(int sign, int hours, int minutes, int seconds, int frames)
{
    // Four integers before the rate create a time of day, which has no sign. So the direction must
    // be passed in `sign`. Adding or subtracting a time of day also doesn't change the kind of the
    // value.
    const KDateTime amount(hours, minutes, seconds, frames, mRate);
    *this = sign > 0 ? *this + amount : *this - amount;
}

void KDateTime::IncrHour(int hours)
{
    StepTime(1, hours, 0, 0, 0);
}

void KDateTime::IncrMin(int minutes)
{
    StepTime(1, 0, minutes, 0, 0);
}

void KDateTime::IncrSec(int seconds)
{
    StepTime(1, 0, 0, seconds, 0);
}

void KDateTime::IncrFrame(int frames)
{
    StepTime(1, 0, 0, 0, frames);
}

void KDateTime::DecrHour(int hours)
{
    StepTime(-1, hours, 0, 0, 0);
}

void KDateTime::DecrMin(int minutes)
{
    StepTime(-1, 0, minutes, 0, 0);
}

void KDateTime::DecrSec(int seconds)
{
    StepTime(-1, 0, 0, seconds, 0);
}

void KDateTime::DecrFrame(int frames)
{
    StepTime(-1, 0, 0, 0, frames);
}

void KDateTime::StepMonths(int months)
{
    int year, month, day;
    Parts parts;
    if (!GetDate(year, month, day) || !GetParts(mRate, parts)) return;
    // If this date is the result of adding a large time span, its year can be far outside the valid range.
    // Limit the year, so that the number of months can't overflow. `ValidateDate` then rejects the year.
    const int count = std::clamp(year, kFirstYear - 2, kLastYear + 2) * 12 + month - 1 + months;
    // For example, December 2005 plus 1 month gives 2005 * 12 + 11 + 1 = 24072, which is month 0
    // of 2006, so January.
    year = count / 12;
    month = count % 12 + 1;
    day = std::min(day, DaysOfMonth(year, month));
    // Check the date before calling `Set`, which would replace an invalid date with the current
    // one.
    if (!ValidateDate(year, month, day)) return;
    Set(year, month, day, int(parts.hour), int(parts.minute), int(parts.second), int(parts.frame), mRate);
}

void KDateTime::IncrMonth()
{
    StepMonths(1);
}

void KDateTime::DecrMonth()
{
    StepMonths(-1);
}

void KDateTime::IncrYear()
{
    // As a step of 12 months, this also shortens the day if necessary: 29 February 2004 becomes 28
    // February 2005.
    StepMonths(12);
}

void KDateTime::DecrYear()
{
    StepMonths(-12);
}

}  // namespace zemsdk_vq_infra
