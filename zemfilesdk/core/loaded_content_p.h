#pragma once

#include <list>

#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"

namespace zemsdk_vq_infra {

/// Has the content of an object in memory for as long as it lives. What was away before goes back then.
class KZemLoadedContent {
public:
    /// What is in memory is no part of an object's value, so a constant one will do.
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

    /// False when the content can't be loaded.
    bool IsLoaded() const { return mIsLoaded; }

private:
    bool mIsLoaded = true;
    KZemWeakPointer<KZemObject> mBorrowed;
};

/// The same for all sources of class T. `missing` becomes one whose content can't be loaded.
/// Each source is asked for its class: a list of those of the class would follow every connection that a
/// writer makes.
template <class T>
std::list<KZemLoadedContent> KZemLoadSourceContents(const KZemObject& owner, const T** missing = nullptr)
{
    std::list<KZemLoadedContent> contents;
    for (int i = 0, count = owner.GetSrcObjectCount(); i < count; ++i) {
        const T* source = KZemCheckedCast<T>(owner.GetSrcObject(i));
        if (!source || source->ContentIsLoaded()) continue;
        if (!contents.emplace_back(*source).IsLoaded() && missing) *missing = source;
    }
    return contents;
}

}  // namespace zemsdk_vq_infra
