#pragma once

#include <string>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

/// Returns an alternative name for a file by inserting a number before the extension: "maps/wood.png" with
/// the number 2 becomes "maps/wood2.png". Returns the name unchanged if the number is 0.
inline KString KZemNumberFileName(const KString& name, int number)
{
    if (number == 0) return name;
    std::string numbered = name.Buffer();
    const size_t mark = numbered.find_last_of("./\\");
    const bool hasExtension = mark != std::string::npos && numbered[mark] == '.';
    return numbered.insert(hasExtension ? mark : numbered.size(), std::to_string(number)).c_str();
}

}  // namespace zemsdk_vq_infra
