#pragma once

#include "zemfilesdk/property/typed_property.h"

namespace zemsdk_vq_infra {

/// Sets a property, unless that would change nothing: editors take each property that is set for an edit.
bool KZemSetIfChanged(KZemProperty& property, const void* value, EZemType type);

template <class T>
bool KZemSetIfChanged(KZemTypedProperty<T>& property, const T& value)
{
    return KZemSetIfChanged(property, &value, KZemTypeOf<T>::value);
}

/// Sets a property whose value follows from other data of its object, unless that would change nothing.
/// Notifies listeners only if the property didn't have its default value: filling it in is no edit.
bool KZemSetDerived(KZemProperty& property, const void* value, EZemType type);

template <class T>
bool KZemSetDerived(KZemTypedProperty<T>& property, const T& value)
{
    return KZemSetDerived(property, &value, KZemTypeOf<T>::value);
}

}  // namespace zemsdk_vq_infra
