// Reads and writes the section "Definitions". It lists the types of the objects in the file, with the number
// of objects of each type and the default values of their classes.

#include <unordered_set>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kDefinitionsVersion = 100;

}  // namespace

void KZemWriterZem7Impl::CollectTypeDefinitions(KZemDocument& document)
{
    // Don't use recursion: documents from a file can be nested so deeply that the stack would overflow. They
    // can also contain each other, so enter each document only once.
    std::vector<std::pair<KZemObject*, int>> open = {{&document, 0}};
    std::unordered_set<const KZemObject*> entered = {&document};
    while (!open.empty()) {
        KZemObject* object = open.back().first->GetSrcObject(open.back().second++);
        if (!object) {
            open.pop_back();
        } else if (object == mRootNode || object->GetObjectFlags(KZemObject::eObjectNotSaved)) {
            continue;
        } else if (!object->Is(KZemDocument::ClassId)) {
            mDefinitions.AddObject(*object);
        } else if (entered.insert(object).second) {
            open.emplace_back(object, 0);
        }
    }
}

void KZemWriterZem7Impl::WriteDefinitions(KZemDocument* document)
{
    if (!document) return;
    mDefinitions.Clear();
    CollectTypeDefinitions(*document);
    mDefinitions.DeclareRecordNames();
    mDefinitions.MarkTypeDefinitions();

    WriteBanner(" Object definitions");
    const native::KWriteBlock section(*mFile, "Definitions");
    mFile->FieldWriteI("Version", kDefinitionsVersion);
    mFile->FieldWriteI("Count", mDefinitions.mObjectCount);
    for (const KTypeDefinition& definition : mDefinitions.mTypes) {
        const native::KWriteRecord record(*mFile, "ObjectType");
        mFile->FieldWriteS(definition.mTypeName);
        const native::KWriteBlock block(*mFile);
        mFile->FieldWriteI("Count", definition.mCount);
        for (const kZemClassId& classId : definition.mTemplates) WritePropertyTemplate(classId);
    }
}

void KZemWriterZem7Impl::WritePropertyTemplate(kZemClassId classId)
{
    native::WritePropertyTemplate(*mFile, classId, "Properties70",
                                  [this](KZemProperty& property) { WriteProperty(property); });
}

bool KZemReaderZem7Impl::ReadDefinitions(KTypeNames& typeNames)
{
    native::ReadDefinitions(*mFile, mManager, typeNames, mTemplates,
                            [this](KZemObject& object) { ReadProperties70(object); });
    return true;
}

}  // namespace zemsdk_vq_infra
