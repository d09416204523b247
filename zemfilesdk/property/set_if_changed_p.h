#pragma once

#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// Sets a property only if this changes its value. `KZemProperty::Set` notifies listeners even if the value
/// stays the same, and editors would treat this notification as an edit.
bool KZemSetIfChanged(KZemProperty& property, const void* value, EZemType type);

template <class T>
bool KZemSetIfChanged(KZemTypedProperty<T>& property, const T& value)
{
    return KZemSetIfChanged(property, &value, KZemTypeOf<T>::value);
}

/// Sets a property that is calculated from other data of its object, but only if this changes its value. If
/// the property still has its default value, listeners aren't notified, because filling in a missing value
/// isn't an edit.
bool KZemSetDerived(KZemProperty& property, const void* value, EZemType type);

template <class T>
bool KZemSetDerived(KZemTypedProperty<T>& property, const T& value)
{
    return KZemSetDerived(property, &value, KZemTypeOf<T>::value);
}

}  // namespace zemsdk_vq_infra
