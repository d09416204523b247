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

/// Sets a property without telling listeners, and without changing the update id of its object. Only for
/// values that a save needs and that are no edit.
bool KZemSetSilently(KZemProperty& property, const void* value, EZemType type);

}  // namespace zemsdk_vq_infra
