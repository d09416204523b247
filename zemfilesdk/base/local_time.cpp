#include "zemfilesdk/base/local_time.h"

#include "zemfilesdk/platform/clock.h"

namespace zemsdk_vq_infra {

void KLib_GetCurrentLocalTime(kLocalTime& time)
{
    const platform::LocalTime now = platform::GetLocalTime();
    time = {now.year, now.month, now.day, now.hour, now.minute, now.second, now.millisecond};
}

bool KLib_SetLocalTime(const kLocalTime& time)
{
    return platform::SetLocalTime(
        {time.mYear, time.mMonth, time.mDay, time.mHour, time.mMinute, time.mSecond, time.mMillisecond});
}

}  // namespace zemsdk_vq_infra
