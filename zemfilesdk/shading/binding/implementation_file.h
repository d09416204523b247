#pragma once

#include "zemfilesdk/export.h"

namespace quillmar::platform::assets {
class IPathResolver;
}

namespace zemsdk_vq_infra {

class KZemImplementation;
class KZemImplementationFilter;
class KZemObject;

/// The object's implementation of a kind: "ImplementationPreview", "ImplementationMentalRay",
/// "ImplementationCGFX", "ImplementationHLSL" or "ImplementationGeneric". Null when there is none.
///
/// The last one of the kind that was added to the object counts. Without any, a property named like the kind
/// may name a description file, which is read once. After that the search goes on with the object that this
/// one is a reference to. An implementation that is a reference gives way to its original.
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind);

/// Reads a description file and connects the implementation as a source of the object. Null when the file
/// can't be read, and when the filter rejects the implementation, which then stays with the manager.
ZEMSDK_API KZemImplementation*
LoadImplementationFile(const char* path, const KZemImplementationFilter& filter, const KZemObject* object);

/// The same with a host's resolver, which finds the description file and is asked first for the files that it
/// names.
ZEMSDK_API const KZemImplementation* GetImplementation(const KZemObject* object,
                                                       const char* implementationKind,
                                                       quillmar::platform::assets::IPathResolver& resolver);
ZEMSDK_API KZemImplementation* LoadImplementationFile(const char* path,
                                                      const KZemImplementationFilter& filter,
                                                      const KZemObject* object,
                                                      quillmar::platform::assets::IPathResolver& resolver);

}  // namespace zemsdk_vq_infra
