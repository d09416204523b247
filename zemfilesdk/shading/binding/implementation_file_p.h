#pragma once

#include <functional>

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/shading/binding/implementation_file.h"

namespace zemsdk_vq_infra {

/// A host's way to find files: asked for a description file and, before the manager's projects are searched,
/// for each location in it. Empty when the host gave none.
using KZemResolvePath = std::function<bool(const KString& path, KString& resolved)>;

ZEMSDK_API const KZemImplementation*
GetImplementation(const KZemObject* object, const char* implementationKind, const KZemResolvePath& resolve);
ZEMSDK_API KZemImplementation* LoadImplementationFile(const char* path,
                                                      const KZemImplementationFilter& filter,
                                                      const KZemObject* object,
                                                      const KZemResolvePath& resolve);

}  // namespace zemsdk_vq_infra
