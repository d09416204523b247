#pragma once

#include <cstdint>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Help for hosts that look for a fault or for lost time. The library itself calls none of it.

/// Reporting of failed assertions is switched off: the callback is kept, and nothing calls it.
using KAssertStub = int (*)(const char* file, const char* expression, uint32_t line, const char* message,
                            bool ignore);
ZEMSDK_API void KAssertFailed(const char* file, const char* expression, uint32_t line, const char* message,
                              bool* ignore);
ZEMSDK_API void KRegisterAssertStubFct(KAssertStub callback);

/// One event of the recorder.
struct KDebugTimeEvent {
    KTime mStart;
    KTime mStop;
    int32_t mId;
    int32_t mLink;  ///< The event that closes this one, -2 for one that closes another, else -1.
    float mValue1;
    float mValue2;
    float mValue3;
    char mInlineText[52];
    uint32_t mReserved;
    const char* mText;  ///< The inline text or the caller's own.
};

/// The recorder of timed events: up to 163,840 of them in memory that is taken at the first start and kept.
/// Several threads may record at a time; one thread starts, stops, and makes ids.
ZEMSDK_API void KTimerTrace_Init();
/// Begins anew.
ZEMSDK_API void KTimerTrace_Start();
/// Both end the recording and keep the events.
ZEMSDK_API void KTimerTrace_Stop();
ZEMSDK_API void KTimerTrace_Release();

/// Records an event and returns its index; -1 while the recorder is off. A full recorder answers 163,840 and
/// goes off. `link` is the index of the event that this one closes, or negative. A text that isn't copied has
/// to outlive the recording; a copy holds 51 characters.
ZEMSDK_API int KTimerTrace(int id, KTime start, KTime stop, int link, float value1, float value2,
                           float value3, const char* text, bool copyText);
/// The same with a formatted text. When nothing is recorded, the index of the last event.
ZEMSDK_API int KTimerPrintf(int id, KTime start, KTime stop, int link, float value1, float value2,
                            float value3, const char* format, ...) __attribute__((format(printf, 8, 9)));

ZEMSDK_API int KTimerTrace_GetEventCount();
/// Null outside the recorded events.
ZEMSDK_API KDebugTimeEvent* KTimerTrace_GetEvent(int index);

/// The number that stands for a name, of which 51 characters count. There are 100: once all are given out,
/// every name gets the last one.
ZEMSDK_API int KTimerTrace_GetId(const char* name, bool unused = false);
ZEMSDK_API int KTimerTrace_GetIdCount();
/// Null outside the ids.
ZEMSDK_API const char* KTimerTrace_GetIdName(int index);

/// Writes to standard output, at most 2,047 characters and no line end.
ZEMSDK_API void KTraceFnc(const char* format, ...) __attribute__((format(printf, 1, 2)));

/// Shows the person at the machine what the system says about the last call that failed.
ZEMSDK_API void ShowLastError(const char* context);

}  // namespace zemsdk_vq_infra
