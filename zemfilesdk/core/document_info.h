#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/core/weak_pointer.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemThumbnail;

/// Describes the file of a document: the paths of the file and its media, the applications that created it
/// and saved it last, and texts such as the title and the author.
class ZEMSDK_API KZemDocumentInfo : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemDocumentInfo);

public:
    // Properties. `mOriginal` is the parent of the properties `mOriginal...`, and `mLastSaved` is the parent
    // of the properties `mLastSaved...`.
    /// The file to which the document was last saved. After an import, this is the path that was stored in
    /// the file, so it can be outdated.
    KZemProperty mDocumentUrl;
    /// The file from which the document was read or to which it was saved, whichever happened last.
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
    /// The folder with the media that were extracted from the file.
    KZemProperty mDocumentEmbeddedUrl;

    KString mTitle;
    KString mSubject;
    KString mAuthor;
    KString mKeywords;
    KString mRevision;
    KString mComment;

    KZemObject* Clone(KZemObject* container, ECloneType type) const override;
    KZemDocumentInfo& operator=(const KZemDocumentInfo& other);

    /// Resets everything to its default, except for the properties "DocumentUrl" and "SrcDocumentUrl".
    void Clear();

    /// Returns the thumbnail. Returns null if none was set, or if it was destroyed in the meantime. The
    /// thumbnail isn't owned by this object.
    KZemThumbnail* GetSceneThumbnail() const;
    void SetSceneThumbnail(KZemThumbnail* thumbnail);

protected:
    bool ConstructProperties(bool forceSet) override;

private:
    KZemWeakPointer<KZemThumbnail> mSceneThumbnail;
};

}  // namespace zemsdk_vq_infra
