#pragma once

#include <new>
#include <stdexcept>
#include <type_traits>

#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/io/writer.h"

namespace zemsdk_vq_infra {

/// Asks a reader or a writer for something. What it asks for may need more memory than there is, and the host
/// expects an answer: memory that runs out becomes an error of the reader or writer, and the answer is empty.
template <class Format, class Ask>
auto KZemAsk(Format& format, Ask ask) -> decltype(ask(format))
{
    try {
        return ask(format);
    } catch (const std::bad_alloc&) {
    } catch (const std::length_error&) {  // More than a container can ever hold.
    }
    constexpr const char* kText = "Out of memory";
    if constexpr (std::is_base_of_v<KZemReader, Format>) {
        format.GetError().SetLastError(KZemReader::eFileEngineError, kText);
    } else {
        format.GetError().SetLastError(KZemWriter::eOutOfDiskSpace, kText);
    }
    return {};
}

}  // namespace zemsdk_vq_infra
