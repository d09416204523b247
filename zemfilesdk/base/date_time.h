#pragma once

#include <cmath>
#include <cstdint>
#include <type_traits>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// A calendar date with a time of day, a duration, or a time of day alone, at the frame rate of a time mode.
///
/// Dates are local and lie between 1970 and 2036. They are kept in standard time all year, so that days are
/// equally long: in summer the seconds of now are an hour ahead of those of the machine.
///
/// The rate decides how the time comes apart into hours, minutes, seconds and frames; wherever a rate is
/// passed, -1 stands for the value's own. "30 Drop" and "NTSC Full" don't keep step with the clock, so a
/// value made at these rates has no date.
///
/// A KTime holds a little more than six years. A longer duration keeps its whole days apart, as a date does:
/// GetDateOnly has their seconds, and GetKTime the rest.
///
/// A failure leaves a text in GetLastError, which most setters empty. An invalid value answers 0, false and
/// "".
class ZEMSDK_API KDateTime {
public:
    enum EKind : int { DATE_TIME = 0, TIME_SPAN = 1, TIME_ONLY = 2 };

    static constexpr int kOwnRate = -1;

    /// Now.
    KDateTime();
    KDateTime(const KDateTime& other) = default;
    KDateTime& operator=(const KDateTime& other) = default;
    virtual ~KDateTime();

    /// Each of these is the Set of the same parameters. Mind the number of arguments: four parts are a time
    /// of day, five a duration and seven a date.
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

    /// The date and time of now; the rate is kept.
    void Set();
    /// Now, or the time of day alone.
    void Set(int kind, int rate);
    /// A time of day, whole days taken away. Signs don't count.
    void Set(int hour, int minute, int second, int frame, int rate);
    /// A duration, negative when any part is.
    void Set(int day, int hour, int minute, int second, int frame, int rate);
    /// A date that doesn't exist gives now.
    void Set(int year, int month, int day, int hour, int minute, int second, int frame, int rate);
    /// Seconds since 1970, of a duration, or since midnight.
    void Set(double seconds, int kind, int rate);
    /// Seconds since 1970, or of a duration, and ticks.
    void Set(int64_t date, int64_t ticks, int kind, int rate);
    void Set(int64_t date, KTime time, int kind, int rate);
    /// A time of day.
    void Set(KTime time, int rate);
    void Set(int64_t ticks, int rate);
    /// Reads what GetDateTimeStringWithRateDesc, GetDateTimeString and GetTimeString write. A text whose rate
    /// has no mark of its own is read at the value's rate. Any other text makes the value invalid.
    void Set(const char* text);
    /// A time of day from four bytes, each with two decimal digits: hour, minute, second and frame.
    void SetBCD(const unsigned char* bcd, int rate = kOwnRate);

    /// These change the rate alone: nothing is converted.
    void SetIn(int rate) { mRate = rate; }
    void SetInFrame() { mRate = KTime::eRate30; }
    void SetInMilli() { mRate = KTime::eRate1000; }

    void SetValid() { mIsValid = true; }
    void SetInvalid() { mIsValid = false; }
    void SetLastError(KString text) { mLastError = text; }

    /// Sets the clock of the machine to this date and time. False for another kind of value, and without the
    /// right to do it.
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
    bool IsSyncWithClock(int rate = kOwnRate) const;

    int GetYear() const;
    int GetMonth() const;  ///< 1 to 12
    /// The day of the month, or the whole days of a duration.
    int GetDay() const;
    int GetDayOfWeek() const;  ///< 1 is Sunday.
    bool GetDate(int& year, int& month, int& day) const;
    int GetHour() const;
    int GetMinute() const;
    int GetSecond() const;
    int GetFrame() const;
    int GetMilli() const;
    int64_t GetFrameCount() const;

    int64_t GetDateOnly() const;  ///< Seconds since 1970 of the day's midnight.
    int64_t GetTimeOnly() const;  ///< Ticks.
    int64_t GetNanoTime() const;  ///< Ticks.
    KTime GetKTime() const;
    double GetTime() const;     ///< Seconds, the date included.
    double GetInMilli() const;  ///< The same seconds.
    /// Turns the value into now, and returns its seconds.
    double GetTimeNow();
    KString GetLastError() const { return mLastError; }

    /// "10:20:30'15": the mark before the frame tells the rate.
    KString GetTimeString(int rate = kOwnRate) const;
    KString GetNormalTimeString() const;  ///< "10:20:30"
    KString GetTimeStringWithRateDesc(bool unused = false, int rate = kOwnRate) const;
    KString GetDateString(int unused = 0) const;  ///< "2005/01/31", or the days of a duration.
    KString GetDateTimeString(int rate = kOwnRate) const;
    KString GetDateTimeStringWithRateDesc(bool unused = false, int rate = kOwnRate) const;
    KString GetKTimeTimeString(int info) const;
    KString GetBCDTimeString() const;  ///< Five bytes: what SetBCD reads, and a zero.

    /// The result has the rate of the left operand. Two dates can't be added, nor a date taken from another
    /// kind: the result is then the left operand, and both carry the error.
    KDateTime operator+(const KDateTime& other) const;
    KDateTime operator-(const KDateTime& other) const;
    KDateTime operator*(int factor) const;
    KDateTime operator/(int divisor) const;  ///< Dividing by 0 changes nothing.
    /// By a number with a fraction: `span * 0.5` is half the duration.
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

    /// One frame on or back. Both forms return the value as it is afterwards.
    KDateTime& operator++();
    KDateTime& operator--();
    KDateTime& operator++(int) { return ++*this; }
    KDateTime& operator--(int) { return --*this; }

    /// Kind and rate don't count.
    bool operator==(const KDateTime& other) const;
    bool operator!=(const KDateTime& other) const;
    bool operator<(const KDateTime& other) const;
    bool operator<=(const KDateTime& other) const;
    bool operator>(const KDateTime& other) const;
    bool operator>=(const KDateTime& other) const;

    /// A negative number of days steps the other way.
    void IncrDay(int days = 1);
    void DecrDay(int days = 1);

    /// The amount is a time of day: whole days and the sign don't count.
    void IncrHour(int hours = 1);
    void IncrMin(int minutes = 1);
    void IncrSec(int seconds = 1);
    void IncrFrame(int frames = 1);
    void DecrHour(int hours = 1);
    void DecrMin(int minutes = 1);
    void DecrSec(int seconds = 1);
    void DecrFrame(int frames = 1);

    /// The same day of another month or year, or the last one that the month has. Dates only. A step out of
    /// the years that a date may have changes nothing but the last error.
    void IncrMonth();
    void DecrMonth();
    void IncrYear();
    void DecrYear();

private:
    struct Parts {
        int64_t hour = 0, minute = 0, second = 0, frame = 0;
    };

    struct Amount;

    /// Whole numbers are left to the operators that take one, and so is the error of a date.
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
