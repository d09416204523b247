#include "zemfilesdk/core/document_info.h"

#include "zemfilesdk/core/document.h"

#include "tests/core/stand_in.h"
#include "zemfilesdk/shading/images/thumbnail.h"

using namespace zemsdk_vq_infra;

namespace {

/// Returns the title, the comment and all properties that aren't empty as a string.
std::string Describe(const KZemDocumentInfo& info)
{
    std::string text = (info.mTitle + "," + info.mComment).Buffer();
    for (KZemProperty property = info.GetFirstProperty(); property.IsValid();
         property = info.GetNextProperty(property)) {
        KString value;
        property.Get(&value, eZemString);
        if (!value.IsEmpty()) text += (";" + property.GetHierarchicalName() + "=" + value).Buffer();
    }
    return text;
}

class DocumentInfo : public ObjectFixture {
protected:
    DocumentInfo()
    {
        info->mTitle = "title";
        info->mComment = "comment";
        for (KZemProperty* url : {&info->mDocumentUrl, &info->mSrcDocumentUrl, &info->mDocumentEmbeddedUrl}) {
            const zemURI value("/home/scene.zem");
            url->Set(&value, eZemURI);
        }
        const KString name("Maker");
        info->mOriginalApplicationName.Set(&name, eZemString);
        info->mLastSavedApplicationName.Set(&name, eZemString);
        const zemDateTime date(31, 12, 2009, 23, 59, 58, 0);
        info->mLastSavedDateTimeGmt.Set(&date, eZemDateTime);
    }

    KZemDocumentInfo* info = KZemDocumentInfo::Create(manager, "info");
};

}  // namespace

TEST_F(DocumentInfo, ClearKeepsOnlyDocumentUrlAndSrcDocumentUrl)
{
    // `info` has a title, a comment and six properties with values. `Describe` lists those that aren't empty.
    const char* const places = ";DocumentUrl=/home/scene.zem;SrcDocumentUrl=/home/scene.zem";
    info->SetSceneThumbnail(KZemThumbnail::Create(manager, "picture"));
    EXPECT_EQ(Describe(*info), std::string("title,comment") + places +
                                   ";Original|ApplicationName=Maker;LastSaved|ApplicationName=Maker"
                                   ";LastSaved|DateTime_GMT=31/12/2009 23:59:58.000"
                                   ";DocumentEmbeddedUrl=/home/scene.zem");
    info->Clear();
    EXPECT_EQ(Describe(*info), std::string(",") + places);
    EXPECT_EQ(info->GetSceneThumbnail(), nullptr);
    // `Clear` doesn't change the flags of properties.
    EXPECT_TRUE(info->mDocumentEmbeddedUrl.GetFlag(ZemPropertyFlags::eFlagNotSaved));
    // The values of `info` didn't become the defaults of the class, so a new object is empty.
    EXPECT_EQ(Describe(*KZemDocumentInfo::Create(manager, "other")), ",");
}

TEST_F(DocumentInfo, ClonesHaveAllValuesAndThumbnailOfOriginal)
{
    info->SetSceneThumbnail(KZemThumbnail::Create(manager, "picture"));
    // `Describe` lists the title, the comment and all properties that aren't empty.
    const std::string description = Describe(*info);
    for (const auto type : {KZemObject::eReferenceClone, KZemObject::eDeepClone}) {
        KZemDocumentInfo* clone = info->TypedClone(nullptr, type);
        EXPECT_EQ(Describe(*clone), description);
        EXPECT_EQ(clone->GetSceneThumbnail(), info->GetSceneThumbnail());
        clone->Clear();  // Doesn't affect the original.
    }
    EXPECT_EQ(Describe(*info), description);
}

TEST_F(DocumentInfo, GetSceneThumbnailReturnsNullAfterThumbnailIsDestroyed)
{
    info->SetSceneThumbnail(KZemThumbnail::Create(manager, "picture"));
    info->GetSceneThumbnail()->Destroy();
    EXPECT_EQ(info->GetSceneThumbnail(), nullptr);
}

TEST_F(DocumentInfo, BelongsToOnlyOneDocument)
{
    KZemDocument* document = KZemDocument::Create(manager, "document");
    KZemDocument* other = KZemDocument::Create(manager, "other");
    EXPECT_EQ(Describe(*document->GetDocumentInfo()), ",");  // A new document has empty information.
    // The second call has no effect.
    document->SetDocumentInfo(info);
    document->SetDocumentInfo(info);
    EXPECT_EQ(document->GetDocumentInfo(), info);

    // `info` moves to the other document, so it isn't destroyed with the first one.
    other->SetDocumentInfo(info);
    EXPECT_EQ(document->GetDocumentInfo(), nullptr);
    document->Destroy();
    EXPECT_EQ(other->GetDocumentInfo()->mTitle, "title");

    // If the information is destroyed, directly or by `KZemDocument::Clear`, the document has none.
    info->Destroy();
    EXPECT_EQ(other->GetDocumentInfo(), nullptr);
    other->SetDocumentInfo(KZemDocumentInfo::Create(manager, "new"));
    other->Clear();
    EXPECT_EQ(other->GetDocumentInfo(), nullptr);
}
