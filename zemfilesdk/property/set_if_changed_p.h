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

/// Sets a property without notifying its object or listeners. Use it only for values that follow from others.
bool KZemSetSilently(KZemProperty& property, const void* value, EZemType type);

template <class T>
bool KZemSetSilently(KZemTypedProperty<T>& property, const T& value)
{
    return KZemSetSilently(property, &value, KZemTypeOf<T>::value);
}

}  // namespace zemsdk_vq_infra
