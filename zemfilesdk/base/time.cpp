#include "zemfilesdk/base/time.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <memory>
#include <mutex>
#include <string>

#include "zemfilesdk/base/compiler_p.h"
#include "zemfilesdk/base/next_custom_rate_p.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/base/processor.h"
#include "zemfilesdk/base/shared_state_p.h"
#include "zemfilesdk/base/time_code_p.h"

namespace zemsdk_vq_infra {

KTimeModeObject* KTime::gsTimeObject = nullptr;
KTime::ETimeMode KTime::gsGlobalTimeMode = KTime::eRate30;
KTime::ETimeProtocol KTime::gsGlobalTimeProtocol = KTime::eProtocolFrameCount;

namespace {

constexpr int kModeCount = 14;
constexpr double kMaxCustomRate = 6000.0;

/// The frame rate string of the custom mode. Hosts can keep a pointer to it, so it must always stay at this
/// address. `gSharedStateMutex` guards it.
char gCustomRateText[20] = "";

// clang-format off
constexpr KTimeModeObject kInitialRows[kModeCount] = {
    {1000.0,       "1000",          KTime::eRate1000,     11, "1000 fps",   3, true,  true,  46186158},
    {120.0,        "120",           KTime::eRate120,       8, "120 fps",    3, true,  true,  384884650},
    {100.0,        "100",           KTime::eRate100,       7, "100 fps",    3, true,  true,  461861580},
    {60.0,         "60",            KTime::eRate60,        6, "60 fps",     3, true,  true,  0},
    {50.0,         "50",            KTime::eRate50,        5, "50 fps",     3, true,  true,  0},
    {48.0,         "48",            KTime::eRate48,        3, "48 fps",     3, true,  false, 0},
    {30.0,         "30",            KTime::eRate30,        3, "30 fps",     3, true,  true,  0},
    {29.97002617,  "29.97 drop",    KTime::eRateNtscDrop,  4, "NTSC Drop",  3, true,  true,  0},
    {29.97002617,  "29.97 full",    KTime::eRateNtscFull,  9, "NTSC Full",  3, true,  true,  0},
    {25.0,         "25",            KTime::eRate25,        2, "PAL",        3, true,  true,  0},
    {24.0,         "24",            KTime::eRate24,        1, "24 fps",     3, true,  true,  0},
    {30.0,         "30 Drop",       KTime::eRate30Drop,   10, "30 Drop",    0, true,  true,  0},
    {23.976020936, "23.976",        KTime::eRate23976,    10, "23.976 fps", 3, true,  false, 0},
    {12.5,         gCustomRateText, KTime::eRateCustom,   10, "Custom",     3, false, false, 3694892640},
};

constexpr int64_t kHour = KTime::kHourTicks;
constexpr int64_t kMinute = KTime::kMinuteTicks;
constexpr int64_t kSecond = KTime::kSecondTicks;

// The rows are sorted by time mode, from 1 to 14. At 29.97 frames per second, the time code counts 30 frames
// as one second. So a second of the time code is slightly longer than a real second. The same is true at
// 23.976 frames per second, where the time code counts 24 frames as one second.
constexpr KTimeModeLengths kLengths[kModeCount] = {
    {KTimeCodeKind::Plain,      120,  kHour,           kMinute,       kSecond,     384884650,  192442325, 0},
    {KTimeCodeKind::Plain,      100,  kHour,           kMinute,       kSecond,     461861580,  230930790, 0},
    {KTimeCodeKind::Plain,      60,   kHour,           kMinute,       kSecond,     769769300,  384884650, 0},
    {KTimeCodeKind::Plain,      50,   kHour,           kMinute,       kSecond,     923723160,  461861580, 0},
    {KTimeCodeKind::Plain,      48,   kHour,           kMinute,       kSecond,     962211625,  481105812, 0},
    {KTimeCodeKind::WithFields, 30,   kHour,           kMinute,       kSecond,     1539538600, 769769300, 769769300},
    {KTimeCodeKind::DropFrame,  30,   166103898631200, 0,             46186158000, 1539538600, 769769300, 769769300},
    {KTimeCodeKind::DropFrame,  30,   166270023611928, 0,             46232350020, 1541078334, 770539167, 770539167},
    {KTimeCodeKind::WithFields, 30,   166436460072000, 2773941001200, 46232350020, 1541078334, 770539167, 770539167},
    {KTimeCodeKind::WithFields, 25,   kHour,           kMinute,       kSecond,     1847446320, 923723160, 923723160},
    {KTimeCodeKind::Plain,      24,   kHour,           kMinute,       kSecond,     1924423250, 962211625, 0},
    {KTimeCodeKind::Plain,      1000, kHour,           kMinute,       kSecond,     46186158,   23093079,  0},
    {KTimeCodeKind::WithFields, 24,   166436460072000, 2773941001200, 46232350020, 1926347917, 963173958, 963173959},
    {KTimeCodeKind::Plain,      0,    kHour,           kMinute,       kSecond,     0,          0,         0},
};
// clang-format on

KTimeModeObject gRows[kModeCount];

// A thread that reads a scene can change the custom frame rate while other threads use it. So the numbers
// that can change are accessed with `KAtomicLoad` and `KAtomicStore`.

KTimeModeObject* FindRow(int mode)
{
    for (KTimeModeObject& row : gRows)
        if (row.mTimeMode == mode) return &row;
    return nullptr;
}

/// Returns the row of the global time mode. If no mode has been set yet, or if the mode is unknown, resets
/// the table and returns the row of 30 frames per second. Several threads can call this function at the same
/// time.
KTimeModeObject* CurrentRow()
{
    KTimeModeObject* current = KAtomicLoad(KTime::gsTimeObject);
    if (current) return current;

    const KSharedStateLock lock(gSharedStateMutex);
    current = KTime::gsTimeObject;
    if (current) return current;
    gCustomRateText[0] = '\0';
    std::copy(std::begin(kInitialRows), std::end(kInitialRows), gRows);
    current = FindRow(KTime::eRate30);
    KAtomicStore(KTime::gsTimeObject, current);
    return current;
}

KTimeModeObject* FindRowInBuiltTable(int mode)
{
    CurrentRow();
    return FindRow(mode);
}

double TicksOfFrame(double frameRate)
{
    return 1000.0 / frameRate * double(KTime::kMilliSecondTicks);
}

void SetCustomRate(double rate)
{
    if (!KTime_IsValidCustomFramerate(rate)) return;
    const KSharedStateLock lock(gSharedStateMutex);
    KTimeModeObject* row = FindRow(KTime::eRateCustom);
    std::snprintf(gCustomRateText, sizeof gCustomRateText, "%s", FormatGeneral(rate).c_str());
    KAtomicStore(row->mFrameRate, rate);
    KAtomicStore(row->mFrameTicks, KTime::TicksFromDouble(TicksOfFrame(rate)));
}

/// A host can select the custom time mode for a scene before it sets the custom frame rate of the process.
/// Such scenes share the variable `mRate`, which receives the next custom frame rate that the host sets. The
/// mutex is necessary because the scenes can belong to different threads.
struct KAwaitedRate {
    static KAwaitedRate& Get()
    {
        static auto& awaited = *new KAwaitedRate;
        return awaited;
    }

    std::mutex mMutex;
    std::weak_ptr<double> mRate;
};

void EnterCustomMode(double rate)
{
    SetCustomRate(rate);
    if (!KTime_IsValidCustomFramerate(rate)) return;
    KAwaitedRate& awaited = KAwaitedRate::Get();
    const std::lock_guard<std::mutex> lock(awaited.mMutex);
    if (const std::shared_ptr<double> next = awaited.mRate.lock()) *next = rate;
    awaited.mRate.reset();
}

bool IsOffered(const KTimeModeObject& row, KTime::ETimeProtocol protocol)
{
    return protocol == KTime::eProtocolTimeCode     ? (row.mListMask & 1) != 0
           : protocol == KTime::eProtocolFrameCount ? (row.mListMask & 2) != 0
                                                    : false;
}

int64_t Divide(int64_t ticks, int64_t length)
{
    return length > 0 ? ticks / length : 0;
}

}  // namespace

std::shared_ptr<const double> KGetNextCustomRate()
{
    KAwaitedRate& awaited = KAwaitedRate::Get();
    const std::lock_guard<std::mutex> lock(awaited.mMutex);
    std::shared_ptr<double> next = awaited.mRate.lock();
    if (!next) awaited.mRate = next = std::make_shared<double>(0.0);
    return next;
}

const KTimeModeLengths* FindTimeModeLengths(int mode)
{
    if (mode == KTime::eRateDefault) mode = CurrentRow()->mTimeMode;
    return mode >= 1 && mode <= kModeCount ? &kLengths[mode - 1] : nullptr;
}

int64_t KTime::GetOneFrameValue(ETimeMode mode, double frameRate)
{
    if (mode != eRateDefault && frameRate != 0.0) {
        const int64_t ticks = TicksFromDouble(TicksOfFrame(frameRate));
        if (ticks > 0) return ticks;
    }
    const KTimeModeObject* row = CurrentRow();
    const int64_t ticks = KAtomicLoad(row->mFrameTicks);
    return ticks > 0 ? ticks : kLengths[row->mTimeMode - 1].mFrame;
}

int64_t KTime::GetFrame(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (!cumulative) {
        int64_t hour, minute, second, frame, field, residual;
        return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? frame : 0;
    }
    const KTimeModeLengths* lengths = FindTimeModeLengths(mode);
    if (!lengths) return 0;
    return Divide(mTicks, lengths->mFrame ? lengths->mFrame : GetOneFrameValue(mode, frameRate));
}

int64_t KTime::GetField(bool cumulative, ETimeMode mode, double frameRate) const
{
    if (!cumulative) {
        int64_t hour, minute, second, frame, field, residual;
        return GetTime(hour, minute, second, frame, field, residual, mode, frameRate) ? field : 0;
    }
    const KTimeModeLengths* lengths = FindTimeModeLengths(mode);
    if (!lengths) return 0;
    return Divide(mTicks, lengths->mField ? lengths->mField : GetOneFrameValue(mode, frameRate) / 2);
}

KTime KTime::GetSystemTimer()
{
    // 500 microseconds are exactly 23,093,079 ticks, so only the remainder needs rounding.
    const uint64_t microseconds = kMpGetMicroseconds();
    return KTime(int64_t(microseconds / 500 * 23093079) +
                 int64_t(std::floor(double(microseconds % 500) * 46186.158)));
}

double KTime::GetFrameRate(ETimeMode mode)
{
    return KTime_GetFrameRate(mode == eRateDefault ? GetGlobalTimeMode() : mode);
}

KTime::ETimeMode KTime::ConvertFrameRateToTimeMode(double frameRate, double precision)
{
    for (int mode = 1; mode <= kModeCount; ++mode) {
        const double rate = KAtomicLoad(FindRowInBuiltTable(mode)->mFrameRate);
        if (rate - precision <= frameRate && frameRate <= rate + precision) return ETimeMode(mode);
    }
    return eRateDefault;
}

const char* KTime::GetGlobalFrameRateString(ETimeMode mode)
{
    return KTime_GetGlobalFrameRateString(mode);
}

KTime::ETimeMode KTime::GetTimeModeFromFrameRate(const char* text)
{
    return KTime_GetTimeModeFromFrameRate(text);
}

KTime::ETimeMode KTime::GetTimeModeFromOldValue(int legacy)
{
    return KTime_GetTimeModeFromOldValue(legacy);
}

void KTime::SetGlobalTimeMode(ETimeMode mode, double frameRate)
{
    if (mode == CurrentRow()->mTimeMode) return;
    gsGlobalTimeMode = mode;
    gsTimeObject = FindRow(mode);
    if (mode == eRateCustom) EnterCustomMode(frameRate);
}

KTime::ETimeMode KTime::GetGlobalTimeMode()
{
    return CurrentRow()->mTimeMode;
}

void KTime_SetGlobalTimeMode(KTime::ETimeMode mode, double frameRate)
{
    if (mode != KTime::eRateCustom && mode == KTime::gsGlobalTimeMode) return;
    KTime::gsGlobalTimeMode = mode;
    KTime::gsTimeObject = FindRowInBuiltTable(mode);
    if (mode == KTime::eRateCustom) EnterCustomMode(frameRate);
}

KTime::ETimeMode KTime_GetGlobalTimeMode()
{
    return CurrentRow()->mTimeMode;
}

KTimeModeObject* KTime_GetGlobalTimeModeObject()
{
    return CurrentRow();
}

void KTime_SetGlobalTimeFormat(KTime::ETimeProtocol protocol)
{
    KTime::SetGlobalTimeProtocol(protocol);
}

KTime::ETimeProtocol KTime_GetGlobalTimeFormat()
{
    return KTime::GetGlobalTimeProtocol();
}

double KTime_GetFrameRate(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindRowInBuiltTable(mode);
    return row ? KAtomicLoad(row->mFrameRate) : 30.0;
}

const char* KTime_GetGlobalFrameRateString(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindRowInBuiltTable(mode);
    return row ? row->mFrameRateString : "";
}

const char* KTime_GetGlobalTimeModeString(KTime::ETimeMode mode)
{
    return KTime_GetTimeModeName(mode);
}

const char* KTime_GetTimeModeName(int mode)
{
    const KTimeModeObject* row = FindRowInBuiltTable(mode);
    return row ? row->mName : "";
}

int KTime_GetOldTimeModeCorrespondance(KTime::ETimeMode mode)
{
    const KTimeModeObject* row = FindRowInBuiltTable(mode);
    return row ? row->mOldValue : 3;
}

KTime::ETimeMode KTime_GetTimeModeFromOldValue(int legacy)
{
    CurrentRow();
    for (const KTimeModeObject& row : gRows)
        if (row.mReadsOldValue && row.mOldValue == legacy) return row.mTimeMode;
    return KTime::eRate30;
}

KTime::ETimeMode KTime_GetTimeModeFromFrameRate(const char* text)
{
    if (!text) text = "";
    CurrentRow();
    const KSharedStateLock lock(gSharedStateMutex);
    for (const KTimeModeObject& row : gRows)
        if (std::strcmp(text, row.mFrameRateString) == 0 || std::strcmp(text, row.mName) == 0)
            return row.mTimeMode;
    SetCustomRate(ParseDouble(text));
    return KTime::eRateCustom;
}

void KTime_GetControlStringList(char* list, KTime::ETimeProtocol protocol)
{
    CurrentRow();
    std::string names;
    for (const KTimeModeObject& row : gRows) {
        if (!IsOffered(row, protocol)) continue;
        names += row.mName;
        if (&row != std::end(gRows) - 1) names += '~';
    }
    std::strcpy(list, names.c_str());
}

int KTime_GetFrameRateStringListIndex(KTime::ETimeMode mode)
{
    CurrentRow();
    const KTime::ETimeProtocol protocol = KTime::gsGlobalTimeProtocol;
    const bool hasList = protocol == KTime::eProtocolTimeCode || protocol == KTime::eProtocolFrameCount;
    int index = 0;
    for (const KTimeModeObject& row : gRows) {
        const bool isHidden = hasList ? !IsOffered(row, protocol) : row.mListMask == 0;
        if (row.mTimeMode == mode) return isHidden ? index - 1 : index;
        if (!isHidden) ++index;
    }
    return 0;
}

bool KTime_IsValidCustomFramerate(double rate)
{
    if (!(rate >= 1.0)) return false;
    const double ticks = TicksOfFrame(rate);
    return ticks >= 1.0 && std::floor(ticks) == ticks;
}

bool KTime_GetNearestCustomFramerate(double rate, double& result)
{
    if (!(rate < kMaxCustomRate)) return false;
    if (rate < 1.0) rate = 1.0;
    while (!KTime_IsValidCustomFramerate(rate)) {
        rate = std::floor(rate + 1.0);
        if (rate >= kMaxCustomRate) return false;
    }
    result = rate;
    return true;
}

}  // namespace zemsdk_vq_infra
