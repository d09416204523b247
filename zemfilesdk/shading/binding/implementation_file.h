#pragma once

#include "zemfilesdk/export.h"

namespace quillmar::platform::assets {
class IPathResolver;
}

namespace zemsdk_vq_infra {

class KZemImplementation;
class KZemImplementationFilter;
class KZemObject;

/// Returns the implementation of an object for a kind: "ImplementationPreview", "ImplementationMentalRay",
/// "ImplementationCGFX", "ImplementationHLSL" or "ImplementationGeneric". Returns null if there is none.
///
/// - If the object has several implementations of this kind, the function returns the last one that was
///   added.
/// - If the object has none, its property with the name of the kind can contain the path of a description
///   file. The file is read only once.
/// - If there is no such file either, the function continues with the original of a reference clone.
/// - If the implementation that was found is a reference clone, the function returns its original.
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind);

/// Reads an implementation from a description file, and connects it as a source of the object. Returns null
/// if the file can't be read, or if the filter doesn't match the implementation. In the latter case, the
/// implementation exists until the SDK manager is destroyed.
ZEMSDK_API KZemImplementation*
LoadImplementationFile(const char* path, const KZemImplementationFilter& filter, const KZemObject* object);

/// These overloads of `GetImplementation` and `LoadImplementationFile` use the path resolver of a host to
/// find the description file. For the files that are mentioned there, they ask the resolver first.
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind,
                                                       quillmar::platform::assets::IPathResolver& resolver);
ZEMSDK_API KZemImplementation* LoadImplementationFile(const char* path,
                                                      const KZemImplementationFilter& filter,
                                                      const KZemObject* object,
                                                      quillmar::platform::assets::IPathResolver& resolver);

}  // namespace zemsdk_vq_infra
