#pragma once

#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// Another name for a file whose own is taken: "maps/wood.png" with the number 2 is "maps/wood2.png". With 0
/// it stays.
inline KString KZemNumberFileName(const KString& name, int number)
{
    if (number == 0) return name;
    std::string numbered = name.Buffer();
    const size_t mark = numbered.find_last_of("./\\");
    const bool hasExtension = mark != std::string::npos && numbered[mark] == '.';
    return numbered.insert(hasExtension ? mark : numbered.size(), std::to_string(number)).c_str();
}

}  // namespace zemsdk_vq_infra
