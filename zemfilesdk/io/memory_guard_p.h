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
    } catch (const std::bad_alloc&) {  // The id comes first, and has to do.
    }
}

/// Does what may need more memory than there is, for a host that expects an answer: memory that runs out
/// becomes that error, and the answer is empty.
template <class Operation>
auto KZemCatchOutOfMemory(KError& error, int id, Operation operation) -> decltype(operation())
{
    try {
        const KThrowOnAllocFailure throwing;
        return operation();
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {  // More than a container can ever hold.
    }
    KZemReportOutOfMemory(error, id);
    return {};
}

/// Asks a reader or a writer for something. The error becomes its own.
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
