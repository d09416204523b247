#pragma once

#include "zemfilesdk/core/object.h"

namespace zemsdk_vq_infra {

/// Has the content of an object in memory for as long as it lives, and then puts it back where it was.
class KZemLoadedContent {
public:
    explicit KZemLoadedContent(const KZemObject& object)
        : mObject(const_cast<KZemObject&>(object)),
          mIsBorrowed(!object.ContentIsLoaded() && mObject.ContentLoad())
    {
    }
    KZemLoadedContent(const KZemLoadedContent&) = delete;
    KZemLoadedContent& operator=(const KZemLoadedContent&) = delete;
    ~KZemLoadedContent()
    {
        if (mIsBorrowed) mObject.ContentUnload();
    }

private:
    KZemObject& mObject;
    const bool mIsBorrowed;
};

}  // namespace zemsdk_vq_infra
