#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A date with a time of day, a duration, or a time of day without a date.
///
/// Dates are in local time. Functions that set a year accept only 1970 to 2036. Dates ignore daylight saving
/// time, so that all days have the same length. In summer, `GetTime` is therefore an hour ahead of the system
/// clock.
///
/// Each value has a rate, which is a `KTime::ETimeMode`. It determines how the time is divided into hours,
/// minutes, seconds and frames. To use the current rate of a value, pass `kOwnRate` to its functions.
///
/// At the rates `eRate30Drop` and `eRateNtscFull`, time codes drift away from the clock. So most `Set`
/// functions don't combine a date with these rates: they set only the time of day, or use the rate `eRate30`
/// instead.
///
/// `GetKTime` returns durations of up to six years. For a longer duration, `GetDateOnly` returns the seconds
/// of its whole days, and `GetKTime` returns the rest.
///
/// If a function fails, `GetLastError` returns a message. Most `Set` functions clear this message. If a value
/// is invalid, functions that read it return 0, false or an empty string.
class ZEMSDK_API KDateTime {
public:
    enum EKind : int { DATE_TIME = 0, TIME_SPAN = 1, TIME_ONLY = 2 };

    static constexpr int kOwnRate = -1;

    /// Creates a value with the current date and time.
    KDateTime();
    KDateTime(const KDateTime& other) = default;
    KDateTime& operator=(const KDateTime& other) = default;
    virtual ~KDateTime();

    // Constructors that call the `Set` function with the same parameters. Note the number of integers before
    // `rate`: four set a time of day, five a duration, and seven a date.
    KDateTime(int kind, int rate);
    KDateTime(int hour, int minute, int second, int frame, int rate);
    KDateTime(int day, int hour, int minute, int second, int frame, int rate);
    KDateTime(int year, int month, int day, int hour, int minute, int second, int frame, int rate);
    KDateTime(double seconds, int kind, int rate);
    KDateTime(KTime time, int rate);
    KDateTime(int64_t ticks, int rate);
    KDateTime(int64_t date, int64_t ticks, int kind, int rate);
    KDateTime(int64_t date, KTime time, int kind, int rate);
    explicit KDateTime(const char* text);

    /// Sets the value to the current date and time, and keeps the rate.
    void Set();
    /// Sets the value to the current date and time if `kind` is `DATE_TIME`, otherwise only to the current
    /// time of day.
    void Set(int kind, int rate);
    /// Sets the value to a time of day. Ignores signs and whole days, so -25 hours become 1 hour.
    void Set(int hour, int minute, int second, int frame, int rate);
    /// Sets the value to a duration, which is the sum of the absolute values of its parts. The duration is
    /// negative if any part is negative.
    void Set(int day, int hour, int minute, int second, int frame, int rate);
    /// Sets the value to a date with a time of day. If the date doesn't exist, or the year isn't from 1970 to
    /// 2036, sets the value to the current date and time instead.
    void Set(int year, int month, int day, int hour, int minute, int second, int frame, int rate);
    /// Sets the value from `seconds`. For a date, these are the seconds since the start of 1970. For a time
    /// of day, they are the seconds since midnight. For a duration, they are its length.
    void Set(double seconds, int kind, int rate);
    /// Sets the value to the sum of `date`, which is in seconds, and `ticks`. If the value is a date, `date`
    /// is relative to the start of 1970. If the value is a time of day, `date` is ignored.
    void Set(int64_t date, int64_t ticks, int kind, int rate);
    void Set(int64_t date, KTime time, int kind, int rate);
    /// Sets the value to a time of day, given as the time since midnight.
    void Set(KTime time, int rate);
    void Set(int64_t ticks, int rate);
    /// Parses the result of `GetDateTimeStringWithRateDesc`, `GetDateTimeString` or `GetTimeString`. The
    /// character before the frame determines the rate. If it is a space, the rate doesn't change. If the text
    /// has another form, the value becomes invalid.
    void Set(const char* text);
    /// Sets the value to a time of day from four bytes: hour, minute, second and frame. Each byte contains
    /// two decimal digits.
    void SetBCD(const unsigned char* bcd, int rate = kOwnRate);

    /// `SetIn`, `SetInFrame` and `SetInMilli` change the rate, but not the time.
    void SetIn(int rate) { mRate = rate; }
    void SetInFrame() { mRate = KTime::eRate30; }
    void SetInMilli() { mRate = KTime::eRate1000; }

    void SetValid() { mIsValid = true; }
    void SetInvalid() { mIsValid = false; }
    void SetLastError(KString text) { mLastError = text; }

    /// Sets the system clock to this date and time. Returns false if the value isn't a date, or if the
    /// process isn't allowed to set the clock.
    bool SetTheTime();

    bool IsValid() const { return mIsValid; }
    bool IsPositive() const { return mIsValid && mSign == 1; }
    bool IsNegative() const { return mIsValid && mSign != 1; }
    bool IsInDateTime() const { return mIsValid && mKind == DATE_TIME; }
    bool IsInTimeSpan() const { return mIsValid && mKind == TIME_SPAN; }
    bool IsInTimeOnly() const { return mIsValid && mKind == TIME_ONLY; }
    bool IsInFrame() const { return mIsValid && mRate == KTime::eRate30; }
    bool IsInMilli() const { return mIsValid && mRate == KTime::eRate1000; }
    bool IsInNtscDrop() const { return mIsValid && mRate == KTime::eRateNtscDrop; }
    bool IsInNtscFull() const { return mIsValid && mRate == KTime::eRateNtscFull; }
    bool IsInPal() const { return mIsValid && mRate == KTime::eRate25; }
    /// Whether time codes at this rate match the time of the clock.
    bool IsSyncWithClock(int rate = kOwnRate) const;

    int GetYear() const;
    int GetMonth() const;  ///< 1 to 12
    /// Returns the day of the month, or the number of whole days in a duration.
    int GetDay() const;
    int GetDayOfWeek() const;  ///< 1 (Sunday) to 7 (Saturday)
    bool GetDate(int& year, int& month, int& day) const;
    int GetHour() const;
    int GetMinute() const;
    int GetSecond() const;
    int GetFrame() const;
    int GetMilli() const;
    int64_t GetFrameCount() const;

    /// For a date, returns the seconds from the start of 1970 to the start of the day. For a duration that is
    /// too long for `GetKTime`, returns its whole days, in seconds. Otherwise returns 0.
    int64_t GetDateOnly() const;
    int64_t GetTimeOnly() const;  ///< Returns the result of `GetKTime` in ticks.
    int64_t GetNanoTime() const;  ///< Returns the result of `GetKTime` in ticks, not in nanoseconds.
    /// Returns the time of day or the duration. If the duration is longer than six years, returns only the
    /// part that remains after its whole days. `GetDateOnly` then returns the whole days, in seconds.
    KTime GetKTime() const;
    /// Returns the value in seconds. A date is relative to the start of 1970.
    double GetTime() const;
    double GetInMilli() const;  ///< Returns the result of `GetTime`, in seconds and not in milliseconds.
    /// Sets the value to the current date and time, and returns the result of `GetTime`.
    double GetTimeNow();
    KString GetLastError() const { return mLastError; }

    /// Returns the time as hours, minutes, seconds and frame, such as "10:20:30'15". The character before the
    /// frame depends on the rate.
    KString GetTimeString(int rate = kOwnRate) const;
    KString GetNormalTimeString() const;  ///< Returns the time without the frame, such as "10:20:30".
    /// Returns the result of `GetTimeString` with an abbreviation of the rate, such as "10:20:30'15FRM".
    KString GetTimeStringWithRateDesc(bool unused = false, int rate = kOwnRate) const;
    /// Returns a date, such as "2005/01/31", or the number of whole days in a duration.
    KString GetDateString(int unused = 0) const;
    KString GetDateTimeString(int rate = kOwnRate) const;
    KString GetDateTimeStringWithRateDesc(bool unused = false, int rate = kOwnRate) const;
    /// Formats the time with `KTime::GetTimeString`. See that function for the values of `info`.
    KString GetKTimeTimeString(int info) const;
    /// Returns the four bytes that `SetBCD` expects for this time, followed by a zero byte.
    KString GetBCDTimeString() const;

    /// Addition and subtraction return a value with the rate of the left operand.
    ///
    /// You can't add two dates, or subtract a date from a duration or a time of day. If you try, the result
    /// is a copy of the left operand. `GetLastError` then returns a message for the left operand and for the
    /// result.
    KDateTime operator+(const KDateTime& other) const;
    KDateTime operator-(const KDateTime& other) const;
    KDateTime operator*(int factor) const;
    KDateTime operator/(int divisor) const;  ///< Returns a copy of the value if `divisor` is 0.
    /// Multiplies by a floating-point number. For example, `span * 0.5` is half the duration.
    template <class T, std::enable_if_t<std::is_floating_point_v<T>, int> = 0>
    KDateTime operator*(T factor) const
    {
        return IsScaledBy(factor) ? KDateTime(GetTime() * factor, mKind, mRate) : *this * int(factor);
    }
    template <class T, std::enable_if_t<std::is_floating_point_v<T>, int> = 0>
    KDateTime operator/(T divisor) const
    {
        return IsScaledBy(divisor) ? KDateTime(GetTime() / divisor, mKind, mRate) : *this / int(divisor);
    }

    /// `++` and `--` add and subtract one frame. Their postfix forms also return the new value.
    KDateTime& operator++();
    KDateTime& operator--();
    KDateTime& operator++(int) { return ++*this; }
    KDateTime& operator--(int) { return --*this; }

    /// Comparisons ignore the kind and the rate of both values.
    bool operator==(const KDateTime& other) const;
    bool operator!=(const KDateTime& other) const;
    bool operator<(const KDateTime& other) const;
    bool operator<=(const KDateTime& other) const;
    bool operator>(const KDateTime& other) const;
    bool operator>=(const KDateTime& other) const;

    /// `IncrDay` adds days, and `DecrDay` subtracts them. `days` can be negative. A time of day becomes a
    /// duration.
    void IncrDay(int days = 1);
    void DecrDay(int days = 1);

    // Steps of less than a day. These functions ignore the sign of the argument and whole days, so
    // `IncrHour(-25)` adds 1 hour.
    void IncrHour(int hours = 1);
    void IncrMin(int minutes = 1);
    void IncrSec(int seconds = 1);
    void IncrFrame(int frames = 1);
    void DecrHour(int hours = 1);
    void DecrMin(int minutes = 1);
    void DecrSec(int seconds = 1);
    void DecrFrame(int frames = 1);

    // Steps to another month or year, for dates only. If the new month is too short for the day, the value
    // becomes the last day of that month. If the new year isn't from 1970 to 2036, the date doesn't change,
    // and `GetLastError` returns a message.
    void IncrMonth();
    void DecrMonth();
    void IncrYear();
    void DecrYear();

private:
    struct Parts {
        int64_t hour = 0, minute = 0, second = 0, frame = 0;
    };

    struct Amount;

    /// Whether the floating-point operators scale the value themselves. If `number` is a whole number or the
    /// value is a date, they call the operators for integers instead, which also report the error for dates.
    bool IsScaledBy(double number) const
    {
        return mIsValid && mKind != DATE_TIME && number != std::trunc(number);
    }
    void Reset(int kind, int rate);
    Amount GetAmount() const;
    void SetAmount(Amount amount);
    Amount Compose(int days, int hour, int minute, int second, int frame) const;
    bool GetParts(int rate, Parts& parts) const;
    KTime GetDayLength() const;
    KTime AdjustDate();
    void AdjustTime(const Amount& amount);
    bool ValidateDate(int& year, int& month, int& day) const;
    static int64_t CalculateDateOnly(int year, int month, int day);
    int GetRateFromChar(char c) const;
    bool SetToTimeNow();
    KDateTime Fail(const char* error) const;
    KDateTime With(const Amount& amount, int kind) const;
    void StepTime(int sign, int hours, int minutes, int seconds, int frames);
    void StepMonths(int months);

    bool mIsValid = true;
    int mKind = DATE_TIME;
    int mRate = KTime::eRate30;
    KTime mTime;
    int64_t mDate = 0;
    int mSign = 1;
    mutable KString mLastError;
};

}  // namespace zemsdk_vq_infra
