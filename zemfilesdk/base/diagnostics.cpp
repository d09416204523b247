/*
 * Records timed events in one fixed block of memory, keeps a separate table of names for ids, and
 * prints or shows debugging text. Starting a recording resets the event count; each event then
 * claims the next slot atomically and fills it, and formatted events take the same path once their
 * text is built. Stopping only clears a flag, so the events stay readable until the next start.
 * The table of names doesn't depend on recording and keeps its entries across restarts.
 */
#include "zemfilesdk/base/diagnostics.h"

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <new>
#include <string>

#include "zemfilesdk/base/file_p.h"
#include "zemfilesdk/base/memory.h"
#include "zemfilesdk/platform/notice.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kMaxEvents = 163840;
constexpr int kMaxIds = 100;
constexpr int kClosesAnother = -2;
constexpr size_t kMaxTraceLength = 2047;

using Name = char[52];

KAssertStub sAssertStub = nullptr;

KDebugTimeEvent* sEvents = nullptr;
// Counts claimed slots, not finished ones: it rises before the event is written. Read events only
// after the recording threads are done.
std::atomic<int> sEventCount{0};
std::atomic<bool> sIsRecording{false};

Name sIdNames[kMaxIds];
int sIdCount = 0;

void CopyText(Name& name, const char* text)
{
    std::snprintf(name, sizeof name, "%s", text ? text : "");
}

}  // namespace

void KAssertFailed(const char*, const char*, uint32_t, const char*, bool*) {}

void KRegisterAssertStubFct(KAssertStub callback)
{
    sAssertStub = callback;
}

void KTimerTrace_Init() {}

void KTimerTrace_Start()
{
    if (!sEvents) {
        sEvents = static_cast<KDebugTimeEvent*>(ZemSdkMalloc(kMaxEvents * sizeof(KDebugTimeEvent)));
    }
    // Reset before the flag is set, so that no new event is placed by the old count. If the
    // allocation failed, the flag stays false, `KTimerTrace` never touches the null pointer, and
    // the next start tries again.
    sEventCount = 0;
    sIsRecording = sEvents != nullptr;
}

void KTimerTrace_Stop()
{
    sIsRecording = false;
}

void KTimerTrace_Release()
{
    sIsRecording = false;
}

int KTimerTrace(int id, KTime start, KTime stop, int link, float value1, float value2, float value3,
                const char* text, bool copyText)
{
    if (!sIsRecording) return -1;
    int index = sEventCount;
    // When another thread takes the slot first, the failed exchange reloads `index`, and the limit
    // is tested again. A plain increment could push the count past the end of the block.
    do {
        if (index >= kMaxEvents) {
            sIsRecording = false;
            return kMaxEvents;
        }
    } while (!sEventCount.compare_exchange_weak(index, index + 1));

    // Only earlier events can be closed. For the new index 5, a link of 5 or 7 becomes -1. A link
    // of 3 stores 5 in event 3, and the new event gets -2.
    if (link >= index) link = -1;
    if (link >= 0) {
        sEvents[link].mLink = index;
        link = kClosesAnother;
    }
    auto* event =
        new (&sEvents[index]) KDebugTimeEvent{start, stop, id, link, value1, value2, value3, {}, 0, text};
    // A null text is stored as an empty inline string, so `mText` is never null.
    if (copyText || !text) {
        CopyText(event->mInlineText, text);
        event->mText = event->mInlineText;
    }
    return index;
}

int KTimerPrintf(int id, KTime start, KTime stop, int link, float value1, float value2, float value3,
                 const char* format, ...)
{
    // Avoids formatting text that couldn't be stored. The result is -1 if there are no events yet.
    // `KTimerTrace` checks again, because another thread may take the last slot in between.
    if (!sIsRecording || sEventCount >= kMaxEvents) return sEventCount - 1;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    return KTimerTrace(id, start, stop, link, value1, value2, value3, text.c_str(), true);
}

int KTimerTrace_GetEventCount()
{
    return sEventCount;
}

KDebugTimeEvent* KTimerTrace_GetEvent(int index)
{
    return index >= 0 && index < sEventCount ? &sEvents[index] : nullptr;
}

int KTimerTrace_GetId(const char* name, bool)
{
    if (sIdCount == kMaxIds) return kMaxIds - 1;
    Name wanted;
    // Cut before comparing, because the stored names are cut too. Otherwise a name of 60
    // characters would never match its own entry and would use up an id at every call.
    CopyText(wanted, name);
    for (int i = 0; i < sIdCount; ++i) {
        if (std::strcmp(sIdNames[i], wanted) == 0) return i;
    }
    CopyText(sIdNames[sIdCount], wanted);
    return sIdCount++;
}

int KTimerTrace_GetIdCount()
{
    return sIdCount;
}

const char* KTimerTrace_GetIdName(int index)
{
    return index >= 0 && index < sIdCount ? sIdNames[index] : nullptr;
}

void KTraceFnc(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = FormatText(format, arguments);
    va_end(arguments);
    std::fwrite(text.data(), 1, std::min(text.size(), kMaxTraceLength), stdout);
    std::fflush(stdout);
}

void ShowLastError(const char* context)
{
    // Fetched before anything else, because later calls could replace the system's last error.
    const std::string reason = platform::GetLastErrorText();
    char caption[256];
    std::snprintf(caption, sizeof caption, "GetLastError (%s)", context ? context : "");
    platform::ShowNotice(caption, reason.c_str());
}

}  // namespace zemsdk_vq_infra
