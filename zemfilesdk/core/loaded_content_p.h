#pragma once

#include <list>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"

namespace zemsdk_vq_infra {

/// Loads the content of an object into memory if it was unloaded. In this case, the destructor unloads it
/// again.
class KZemLoadedContent {
public:
    /// `object` can be `const`, because loading its content doesn't change its value.
    explicit KZemLoadedContent(const KZemObject& object)
    {
        if (object.ContentIsLoaded()) return;
        KZemObject& away = const_cast<KZemObject&>(object);
        mIsLoaded = away.ContentLoad() != 0;
        if (mIsLoaded) mBorrowed = &away;
    }
    KZemLoadedContent(const KZemLoadedContent&) = delete;
    KZemLoadedContent& operator=(const KZemLoadedContent&) = delete;
    ~KZemLoadedContent()
    {
        if (KZemObject* object = mBorrowed.Get()) object->ContentUnload();
    }

    /// Whether the content is in memory. Returns false if it couldn't be loaded.
    bool IsLoaded() const { return mIsLoaded; }

private:
    bool mIsLoaded = true;
    KZemWeakPointer<KZemObject> mBorrowed;
};

/// Loads the content of all sources of `owner` that are of class `T`. When the returned list is destroyed,
/// the content that was loaded here is unloaded again. If the content of a source can't be loaded, sets
/// `*missing` to this source.
template <class T>
std::list<KZemLoadedContent> KZemLoadSourceContents(const KZemObject& owner, const T** missing = nullptr)
{
    std::list<KZemLoadedContent> contents;
    // Don't use `GetSrcObject` with a class id. It would create a filtered list of the sources, which has to
    // be updated for each new connection. Writers create many connections, so this would slow them down.
    for (int i = 0, count = owner.GetSrcObjectCount(); i < count; ++i) {
        const T* source = KZemCheckedCast<T>(owner.GetSrcObject(i));
        if (!source || source->ContentIsLoaded()) continue;
        if (!contents.emplace_back(*source).IsLoaded() && missing) *missing = source;
    }
    return contents;
}

}  // namespace zemsdk_vq_infra
