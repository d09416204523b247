#pragma once

#include <new>
#include <stdexcept>
#include <type_traits>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/notification_batch_pause_p.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

constexpr char kZemOutOfMemory[] = "Out of memory";

inline void KZemReportOutOfMemory(KError& error, int id)
{
    try {
        error.SetLastError(id, kZemOutOfMemory);
    } catch (const std::bad_alloc&) {  // The id has already been set. Only the text is missing.
    }
}

/// Calls `operation` and returns its result. If memory runs out, sets `error` to `id` and returns an empty
/// result, such as false or null.
template <class Operation>
auto KZemCatchOutOfMemory(KError& error, int id, Operation operation) -> decltype(operation())
{
    try {
        const KThrowOnAllocFailure throwing;
        return operation();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {  // The requested size is too large for a container.
    }
    KZemReportOutOfMemory(error, id);
    return {};
}

/// Calls `ask` with a reader or writer, and returns the result. If memory runs out, sets the error of the
/// reader or writer and returns an empty result.
///
/// Readers and writers of plug-ins run like other code of a host: if an allocation fails, they get null
/// instead of an exception, and listeners are notified of their changes immediately.
template <class Format, class Ask>
auto KZemCallGuarded(Format& format, Ask ask) -> decltype(ask(format))
{
    constexpr int kId = std::is_base_of_v<KZemReader, Format> ? int(KZemReader::eFileEngineError)
                                                              : int(KZemWriter::eOutOfDiskSpace);
    return KZemCatchOutOfMemory(format.GetError(), kId, [&] {
        const bool isGenuine = format.IsGenuine();
        const KThrowOnAllocFailure throwing(isGenuine);
        const KZemNotificationBatchPause pause(!isGenuine);
        return ask(format);
    });
}

}  // namespace zemsdk_vq_infra
