#pragma once

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

/// Implements `Clone` for geometries. A reference clone reads its properties from the original, but needs its
/// own control points and layers. This function copies them.
template <class T>
T* CloneGeometry(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    T* clone = KZemObjectBinding<T>::Clone(original, nullptr, type);
    if (!clone) return nullptr;
    if (type == KZemObject::eReferenceClone) *clone = original;
    // The deep clone was made with `operator=`, which doesn't copy the takes. So copy them separately.
    if (type == KZemObject::eDeepClone) clone->KZemTakeNodeContainer::operator=(original);
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
