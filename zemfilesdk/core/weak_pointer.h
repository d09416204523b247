#pragma once

#include <memory>

#include "zemfilesdk/core/plug.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// What all weak pointers to an object share. It holds null from the moment the object's `Destroy` begins.
ZEMSDK_API std::shared_ptr<KZemPlug* const> KZemGetWeakHandle(KZemPlug* object);
/// For `Destroy`.
ZEMSDK_API void KZemClearWeakHandle(const KZemPlug* object);

/// A pointer that becomes null when its object is destroyed, by whomever. It serves where a connection would
/// not: the object doesn't join a document by it, and no file holds it.
template <class T>
class KZemWeakPointer {
public:
    KZemWeakPointer() = default;
    KZemWeakPointer(T* object) : mHandle(KZemGetWeakHandle(object)) {}

    T* Get() const { return mHandle ? static_cast<T*>(*mHandle) : nullptr; }

private:
    std::shared_ptr<KZemPlug* const> mHandle;
};

}  // namespace zemsdk_vq_infra
