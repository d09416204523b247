/*
 * Writes a document's information as one nested record, and rebuilds an object from it. Both
 * directions go through the same table of texts, so they agree on the record names. The thumbnail
 * comes first, then the texts, then the properties, and reading follows the same order.
 */
#include "zemfilesdk/zemioplugins/native/scene_info_records_p.h"

#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kSceneInfoVersion = 100;
constexpr int kMetaDataVersion = 100;
constexpr const char* kSceneInfoType = "UserData";

const struct {
    const char* mRecord;
    KString KZemDocumentInfo::*mText;
} kMetaData[] = {
    {"Title", &KZemDocumentInfo::mTitle},       {"Subject", &KZemDocumentInfo::mSubject},
    {"Author", &KZemDocumentInfo::mAuthor},     {"Keywords", &KZemDocumentInfo::mKeywords},
    {"Revision", &KZemDocumentInfo::mRevision}, {"Comment", &KZemDocumentInfo::mComment},
};

}  // namespace

void WriteSceneInfo(KZem& file, KZemDocumentInfo& info, RecordWriteForm* form)
{
    const KWriteRecord record(file, "SceneInfo");
    file.FieldWriteS("SceneInfo::GlobalInfo");
    if (form) file.FieldWriteS(kSceneInfoType);
    const KWriteBlock block(file);
    // Written even if `form` is null and the record itself carries no type, because
    // ReadSceneInfoRecord takes the type from here.
    file.FieldWriteS("Type", kSceneInfoType);
    file.FieldWriteI("Version", kSceneInfoVersion);
    WriteEmbeddedThumbnail(file, info.GetSceneThumbnail(), form);
    {
        // The inner scope ends this record before the properties are written, so they land beside
        // it and not inside it.
        const KWriteBlock metaData(file, "MetaData");
        file.FieldWriteI("Version", kMetaDataVersion);
        for (const auto& row : kMetaData) file.FieldWriteS(row.mRecord, info.*row.mText);
    }
    if (form) form->WriteProperties(info);
}

KZemDocumentInfo* ReadSceneInfo(KZem& file, const char* type, RecordReadForm& form)
{
    if (KCompareNoCase(type, kSceneInfoType) != 0) return nullptr;
    KZemDocumentInfo* info = KZemDocumentInfo::Create(&form.GetManager(), "");
    if (!info) return nullptr;

    info->SetSceneThumbnail(ReadEmbeddedThumbnail(file, form));
    // Without this block, the texts keep what Create gave them. A text that is missing inside the
    // block becomes empty.
    if (const KReadBlock metaData{file, "MetaData"}) {
        for (const auto& row : kMetaData) info->*row.mText = file.FieldReadS(row.mRecord, "");
    }
    form.ReadProperties(*info);
    return info;
}

KZemDocumentInfo* ReadSceneInfoRecord(KZem& file, RecordReadForm& form)
{
    const KReadBlock block(file, "SceneInfo");
    return block ? ReadSceneInfo(file, file.FieldReadS("Type", ""), form) : nullptr;
}

}  // namespace zemsdk_vq_infra::native
