#pragma once

#include "zemfilesdk/export.h"

namespace quillmar::platform::assets {
class IPathResolver;
}

namespace zemsdk_vq_infra {

class KZemImplementation;
class KZemImplementationFilter;
class KZemObject;

/// Returns the implementation of the kind `implementationKind` for an object, or null if there is none. The
/// kinds are "ImplementationPreview", "ImplementationMentalRay", "ImplementationCGFX", "ImplementationHLSL"
/// and "ImplementationGeneric".
///
/// - If the object has several implementations of this kind, the function returns the last one that was
///   added.
/// - If the object has none, the function reads one from an XML file, called the description file. The
///   object's property with the name of the kind, such as "ImplementationHLSL", contains the path of this
///   file. The file is read only once.
/// - If there is no description file either, and the object is a reference clone, the function continues with
///   the clone's original.
/// - If the implementation that was found is a reference clone, the function returns the original of this
///   implementation.
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind);

/// Reads an implementation from a description file, and connects it as a source of the object.
/// `KZemObject::AddImplementation` makes the opposite connection, from the object to the implementation. So
/// `KZemObject::GetImplementation` doesn't find implementations that were read from a file.
///
/// Returns null if the file can't be read, or if the filter doesn't match the implementation. In the latter
/// case, the implementation exists until the SDK manager is destroyed.
ZEMSDK_API KZemImplementation*
LoadImplementationFile(const char* path, const KZemImplementationFilter& filter, const KZemObject* object);

/// These overloads of `GetImplementation` and `LoadImplementationFile` use a path resolver of the host. It
/// finds the description file, and further files to which the description file refers. If the resolver
/// doesn't find one of the further files, the functions search the additional folders of the SDK manager
/// (`KZemXRefManager`).
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind,
                                                       quillmar::platform::assets::IPathResolver& resolver);
ZEMSDK_API KZemImplementation* LoadImplementationFile(const char* path,
                                                      const KZemImplementationFilter& filter,
                                                      const KZemObject* object,
                                                      quillmar::platform::assets::IPathResolver& resolver);

}  // namespace zemsdk_vq_infra
