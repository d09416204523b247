#pragma once

#include <memory>

#include "zemfilesdk/core/plug.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// Returns the pointer that all weak pointers to `object` share. This pointer is set to null when the
/// destruction of `object` begins.
ZEMSDK_API std::shared_ptr<KZemPlug* const> KZemGetWeakHandle(KZemPlug* object);
/// Makes all weak pointers to `object` null. `KZemPlug::Destroy` calls this.
ZEMSDK_API void KZemClearWeakHandle(const KZemPlug* object);

/// A pointer that becomes null when its object is destroyed. Unlike a connection, it isn't saved, and doesn't
/// make the object a member of a document.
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
