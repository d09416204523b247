#pragma once

#include <cstddef>
#include <type_traits>
#include <vector>

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

/// What `KZemSources` and `KZemDestinations` give. It looks for one object after the other, so that leaving
/// it early costs nothing.
template <class T, bool areSources>
class KZemConnectedObjects {
public:
    class KIterator {
    public:
        explicit KIterator(const KZemProperty& property) : mProperty(property) { ++*this; }

        /// Null at the end.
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
    /// Null when there is none.
    T* GetFirst() const { return *begin(); }

private:
    const KZemProperty mProperty;
};

/// The sources of a property or an object that are of class T, in their order:
///
///     for (KZemNode* node : KZemSources<KZemNode>(scene)) ...
///
/// They must stay connected meanwhile. A walk that changes connections, or has others change them, goes
/// through `KZemListSources`.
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

/// The same for the destinations.
template <class T = KZemObject>
KZemConnectedObjects<T, false> KZemDestinations(const KZemObject& object)
{
    return KZemConnectedObjects<T, false>(object.GetRootProperty());
}

/// The sources as they are now: a list that may be walked while connections change.
template <class T>
std::vector<T*> KZemListSources(const KZemObject& object)
{
    std::vector<T*> sources;
    for (T* source : KZemSources<T>(object)) sources.push_back(source);
    return sources;
}

/// The same for the destinations.
template <class T>
std::vector<T*> KZemListDestinations(const KZemObject& object)
{
    std::vector<T*> destinations;
    for (T* destination : KZemDestinations<T>(object)) destinations.push_back(destination);
    return destinations;
}

}  // namespace zemsdk_vq_infra
