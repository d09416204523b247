#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Notes of the materials and textures that have been destroyed, for those who hold them by plain pointers.
///
/// A holder remembers `GetCount()` whenever its pointers are known to be good, and catches up when the count
/// has grown; so destroying an object needs no search for its holders. There is one note for each address.
class ZEMSDK_API KZemDestroyedObjects {
public:
    static uint64_t GetCount();

    /// Sets to null those of `count` pointers whose object was destroyed since `GetCount()` was `seen`.
    /// `mayBeNewer` says that pointers may have been stored since: those to a material or texture that has
    /// taken the place of a destroyed one then stay.
    static void ClearPointers(void* pointers, int count, uint64_t seen, bool mayBeNewer);

private:
    friend class KZemObject;

    static void TrackConstructed(const KZemObject& object);
    static void TrackDestroyed(const KZemObject& object);
};

}  // namespace zemsdk_vq_infra
