#pragma once

#include <functional>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/shading/binding/implementation_file.h"

namespace zemsdk_vq_infra {

/// A function of the host that finds description files, and the files to which these refer. Sets `resolved`
/// to the path of the file. The `std::function` is empty if the host provides no path resolver.
using KZemResolvePath = std::function<bool(const KString& path, KString& resolved)>;

ZEMSDK_API const KZemImplementation*
GetImplementation(const KZemObject* object, const char* implementationKind, const KZemResolvePath& resolve);
ZEMSDK_API KZemImplementation* LoadImplementationFile(const char* path,
                                                      const KZemImplementationFilter& filter,
                                                      const KZemObject* object,
                                                      const KZemResolvePath& resolve);

}  // namespace zemsdk_vq_infra
