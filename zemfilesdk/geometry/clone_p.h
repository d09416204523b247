#pragma once

#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

/// `Clone` of a geometry. Its content is no property, so a reference clone is assigned like a deep one.
template <class T>
T* CloneGeometry(const T& original, KZemObject* container, KZemObject::ECloneType type)
{
    T* clone = KZemObjectBinding<T>::Clone(original, nullptr, type);
    if (!clone) return nullptr;
    if (type == KZemObject::eReferenceClone) *clone = original;
    // An assignment leaves the takes as they are.
    if (type == KZemObject::eDeepClone) clone->KZemTakeNodeContainer::operator=(original);
    if (container) container->ConnectSrcObject(clone);
    return clone;
}

}  // namespace zemsdk_vq_infra
