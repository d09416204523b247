#pragma once

#include <cstdint>

#include "zemfilesdk/base/time.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

// Functions for debugging and profiling. The library itself doesn't call them.

/// A callback for failed assertions. It is never called: `KRegisterAssertStubFct` only stores it, and
/// `KAssertFailed` does nothing.
using KAssertStub = int (*)(const char* file, const char* expression, uint32_t line, const char* message,
                            bool ignore);
ZEMSDK_API void KAssertFailed(const char* file, const char* expression, uint32_t line, const char* message,
                              bool* ignore);
ZEMSDK_API void KRegisterAssertStubFct(KAssertStub callback);

/// An event that `KTimerTrace` has recorded.
struct KDebugTimeEvent {
    KTime mStart;
    KTime mStop;
    int32_t mId;
    /// The index of the later event that marks the end of this event. If there is no such event, this is -2
    /// if this event marks the end of an earlier one, and otherwise -1. `KTimerTrace` sets it from the
    /// parameter `link`.
    int32_t mLink;
    float mValue1;
    float mValue2;
    float mValue3;
    char mInlineText[52];
    uint32_t mReserved;
    const char* mText;  ///< Points to `mInlineText` or to a string of the caller.
};

/// Does nothing. Recording starts with `KTimerTrace_Start`.
ZEMSDK_API void KTimerTrace_Init();
/// Deletes all recorded events and starts recording. The first call allocates memory for 163,840 events,
/// which is never freed.
///
/// Several threads can record events at the same time. But only one thread at a time may start or stop
/// recording, or call `KTimerTrace_GetId`.
ZEMSDK_API void KTimerTrace_Start();
/// `KTimerTrace_Stop` and `KTimerTrace_Release` stop recording, and keep the recorded events.
ZEMSDK_API void KTimerTrace_Stop();
ZEMSDK_API void KTimerTrace_Release();

/// Records an event and returns its index. Returns -1 if recording is stopped. If 163,840 events have already
/// been recorded, stops recording and returns 163,840.
///
/// `link` is the index of an earlier event whose end the new event marks, or -1. If `copyText` is true, the
/// event contains a copy of the first 51 characters of `text`. Otherwise it only points to `text`, which must
/// exist as long as the event is used.
ZEMSDK_API int KTimerTrace(int id, KTime start, KTime stop, int link, float value1, float value2,
                           float value3, const char* text, bool copyText);
/// Records an event like `KTimerTrace`, but creates its text from `format` like `printf`. If recording is
/// stopped or no more events can be stored, returns the index of the last event.
ZEMSDK_API int KTimerPrintf(int id, KTime start, KTime stop, int link, float value1, float value2,
                            float value3, const char* format, ...) ZEMSDK_PRINTF(8, 9);

ZEMSDK_API int KTimerTrace_GetEventCount();
/// Returns a recorded event, or null if `index` is out of range.
ZEMSDK_API KDebugTimeEvent* KTimerTrace_GetEvent(int index);

/// Returns the id of a name, which you can pass to `KTimerTrace`. Creates an id if the name is new. Only the
/// first 51 characters of names are compared.
///
/// There are up to 100 ids. When all of them are in use, the function returns the last id for every name,
/// even for names that have another id.
ZEMSDK_API int KTimerTrace_GetId(const char* name, bool unused = false);
ZEMSDK_API int KTimerTrace_GetIdCount();
/// Returns the name of the id `index`, or null if there is no such id.
ZEMSDK_API const char* KTimerTrace_GetIdName(int index);

/// Writes text to the standard output, like `printf`, but only the first 2,047 characters.
ZEMSDK_API void KTraceFnc(const char* format, ...) ZEMSDK_PRINTF(1, 2);

/// Shows the user a message with the reason why the last system call failed. The title of the message
/// contains `context`.
ZEMSDK_API void ShowLastError(const char* context);

}  // namespace zemsdk_vq_infra
