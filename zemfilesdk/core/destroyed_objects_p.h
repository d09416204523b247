#pragma once

#include <cstdint>

#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemObject;

/// Records which materials and textures were destroyed. Layer elements use this class to reset their pointers
/// to destroyed objects.
///
/// Searching for these pointers whenever an object is destroyed would be slow. Instead, a layer element
/// stores the result of `GetCount`. If the count is higher when the pointers are needed again, the layer
/// element first calls `ClearPointers`.
class ZEMSDK_API KZemDestroyedObjects {
public:
    /// Returns the number of materials and textures that have been destroyed in this process.
    static uint64_t GetCount();

    /// Checks `count` pointers to materials or textures. Sets a pointer to null if its object was destroyed
    /// after `GetCount` returned `seen`.
    ///
    /// Pass true for `mayBeNewer` if some pointers may have been stored after `GetCount` returned `seen`. A
    /// pointer is then kept if there is an object at its address now. This can be a new object that has the
    /// address of a destroyed one.
    static void ClearPointers(void* pointers, int count, uint64_t seen, bool mayBeNewer);

private:
    friend class KZemObject;

    static void TrackConstructed(const KZemObject& object);
    static void TrackDestroyed(const KZemObject& object);
};

}  // namespace zemsdk_vq_infra
