#pragma once

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

/// Implements `Clone` for geometries. A reference clone reads only properties from its original, so this
/// function copies the control points and the layers.
template <class T>
T* CloneGeometry(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    T* clone = KZemObjectBinding<T>::Clone(original, nullptr, type);
    if (!clone) return nullptr;
    if (type == KZemObject::eReferenceClone) *clone = original;
    // The deep clone was made with `operator=`, which doesn't copy the takes.
    if (type == KZemObject::eDeepClone) clone->KZemTakeNodeContainer::operator=(original);
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
