#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemThumbnail;

/// A document as a file: where it and its media lie, which application made it and which saved it last, and
/// the texts that describe it.
class ZEMSDK_API KZemDocumentInfo : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemDocumentInfo);

public:
    // The properties. "Original" and "LastSaved" hold those named after them.
    KZemProperty mDocumentUrl;
    KZemProperty mSrcDocumentUrl;
    KZemProperty mOriginal;
    KZemProperty mOriginalApplicationVendor;
    KZemProperty mOriginalApplicationName;
    KZemProperty mOriginalApplicationVersion;
    KZemProperty mOriginalFileName;
    KZemProperty mOriginalDateTimeGmt;
    KZemProperty mLastSaved;
    KZemProperty mLastSavedApplicationVendor;
    KZemProperty mLastSavedApplicationName;
    KZemProperty mLastSavedApplicationVersion;
    KZemProperty mLastSavedDateTimeGmt;
    KZemProperty mDocumentEmbeddedUrl;

    KString mTitle;
    KString mSubject;
    KString mAuthor;
    KString mKeywords;
    KString mRevision;
    KString mComment;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemDocumentInfo& operator=(const KZemDocumentInfo& other);

    /// Back to the defaults, but for the places of the document and of its source.
    void Clear();

    /// Not owned; null once it is destroyed.
    KZemThumbnail* GetSceneThumbnail() const;
    void SetSceneThumbnail(KZemThumbnail* thumbnail);

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    KZemWeakPointer<KZemThumbnail> mSceneThumbnail;
};

}  // namespace zemsdk_vq_infra
