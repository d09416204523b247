#pragma once

#include <cstddef>
#include <type_traits>
#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

/// The sources or destinations of class `T` that a property has, for use in a range-based `for` loop. The
/// objects are looked up one at a time during the loop, so leaving the loop early saves time.
template <class T, bool areSources>
class KZemConnectedObjects {
public:
    class KIterator {
    public:
        explicit KIterator(const KZemProperty& property) : mProperty(property) { ++*this; }

        /// Returns the current object, or null at the end.
        T* operator*() const { return mObject; }
        bool operator!=(std::nullptr_t) const { return mObject != nullptr; }
        KIterator& operator++()
        {
            mObject = nullptr;
            while (!mObject) {
                KZemObject* const object = areSources ? mProperty.GetSrcObject(T::ClassId, mNext)
                                                      : mProperty.GetDstObject(T::ClassId, mNext);
                if (!object) break;
                if constexpr (std::is_same_v<T, KZemObject>) {
                    mObject = object;
                } else {
                    mObject = KZemCheckedCast<T>(object);
                }
                ++mNext;
            }
            return *this;
        }

    private:
        const KZemProperty mProperty;
        int mNext = 0;
        T* mObject = nullptr;
    };

    explicit KZemConnectedObjects(const KZemProperty& property) : mProperty(property) {}

    KIterator begin() const { return KIterator(mProperty); }
    std::nullptr_t end() const { return nullptr; }
    /// Returns the first object, or null if there is none.
    T* GetFirst() const { return *begin(); }

private:
    const KZemProperty mProperty;
};

/// Returns the sources of class `T` that a property or an object has, in the order of its connections:
///
///     for (KZemNode* node : KZemSources<KZemNode>(scene)) ...
///
/// Connections must not change during the loop. If the loop or a function that it calls changes them, use
/// `KZemListSources` instead.
template <class T = KZemObject>
KZemConnectedObjects<T, true> KZemSources(const KZemProperty& property)
{
    return KZemConnectedObjects<T, true>(property);
}

template <class T = KZemObject>
KZemConnectedObjects<T, true> KZemSources(const KZemObject& object)
{
    return KZemSources<T>(object.GetRootProperty());
}

/// Returns the destinations of class `T` that an object has, for use in a range-based `for` loop. If
/// connections change during the loop, use `KZemListDestinations` instead.
template <class T = KZemObject>
KZemConnectedObjects<T, false> KZemDestinations(const KZemObject& object)
{
    return KZemConnectedObjects<T, false>(object.GetRootProperty());
}

/// Returns a list of the sources of class `T` that an object has. The list doesn't change while you iterate
/// over it, even if connections change.
template <class T>
std::vector<T*> KZemListSources(const KZemObject& object)
{
    std::vector<T*> sources;
    for (T* source : KZemSources<T>(object)) sources.push_back(source);
    return sources;
}

/// Returns a list of the destinations of class `T` that an object has. The list doesn't change while you
/// iterate over it, even if connections change.
template <class T>
std::vector<T*> KZemListDestinations(const KZemObject& object)
{
    std::vector<T*> destinations;
    for (T* destination : KZemDestinations<T>(object)) destinations.push_back(destination);
    return destinations;
}

}  // namespace zemsdk_vq_infra
