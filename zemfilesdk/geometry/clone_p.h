#pragma once

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

/// Implements `Clone` for geometries. Control points and layers aren't properties, so a reference clone can't
/// read them from its original. It gets copies of them instead.
template <class T>
T* CloneGeometry(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    T* clone = KZemObjectBinding<T>::Clone(original, nullptr, type);
    if (!clone) return nullptr;
    if (type == KZemObject::eReferenceClone) *clone = original;
    // `operator=` doesn't copy the takes.
    if (type == KZemObject::eDeepClone) clone->KZemTakeNodeContainer::operator=(original);
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
