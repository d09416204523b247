// Reads and writes the section "Definitions". It lists the types of the objects in the file, with the number
// of objects of each type and the default values of their classes.

#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int kDefinitionsVersion = 100;

/// The types whose objects are read first, because objects of other types refer to them. Readers follow the
/// order of the types in the section "Definitions". Each type is moved to the start of this section in turn,
/// so the last one in this list comes first in the file.
constexpr const char* kFirstTypes[] = {"Video", "Texture", "Material", "Model"};
/// The types whose objects are read last, because they can refer to objects of all other types.
constexpr const char* kLastTypes[] = {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"};

}  // namespace

Zem6TypeDefinition::Zem6TypeDefinition()
    : KTypeDefinitions(
          {{"KZemDocumentInfo", "SceneInfo"}, {"KZemContainer", "Container"}, {"KZemDocument", "Document"}})
{
}

void KZemWriterZem6Impl::CollectObjectTypes(KZemDocument& document, Zem6TypeDefinition& types)
{
    if (const KZemDocumentInfo* info = document.GetDocumentInfo()) types.AddObject(*info);
    for (const KZemObject* object : KZemSources(document)) {
        if (object != mRootNode && !object->GetObjectFlags(KZemObject::eObjectNotSaved) &&
            Zem6IsTopLevelObject(*object))
            types.AddObject(*object);
    }
    // The loop above skips node attributes that are written in the record of their node. Readers need the
    // default values of these attributes too. So add the templates of their classes to the type "Model", to
    // which the records of nodes belong.
    for (int i = 0; const KZemObject* attribute =
                        mUsesProperties70 ? document.GetSrcObject(KZemNodeAttribute::ClassId, i) : nullptr;
         ++i) {
        if (!Zem6IsTopLevelObject(*attribute)) types.AddTemplateOf(*attribute, "Model");
    }
    if (const KZemScene* scene = KZemCheckedCast<KZemScene>(&document)) {
        for (const KZemNode* camera : native::GetProducerCameraNodes(*scene)) types.AddObject(*camera);
    }
    types.DeclareRecordNames();
    for (const char* typeName : kFirstTypes) types.MoveTypeTo(typeName, 0);
    for (const char* typeName : kLastTypes) types.MoveTypeTo(typeName, -1);
}

void KZemWriterZem6Impl::WriteDefinitionSection(KZemDocument&, const Zem6TypeDefinition& types)
{
    const int pluginCount = mManager.GetPluginCount();
    WriteBanner(" Object definitions");
    const native::KWriteBlock section(*mFile, "Definitions");
    mFile->FieldWriteI("Version", kDefinitionsVersion);
    mFile->FieldWriteI("Count", types.mObjectCount + (pluginCount > 0 ? 1 : 0));

    for (const KTypeDefinition& type : types.mTypes) {
        const native::KWriteRecord record(*mFile, "ObjectType");
        mFile->FieldWriteC(type.mTypeName);
        const native::KWriteBlock block(*mFile);
        mFile->FieldWriteI("Count", type.mCount);
        if (!mUsesProperties70) continue;
        for (const kZemClassId& classId : type.mTemplates) WritePropertyTemplate(classId);
    }
    if (pluginCount > 0) {
        const native::KWriteRecord record(*mFile, "ObjectType");
        mFile->FieldWriteC("PluginParameters");
        const native::KWriteBlock block(*mFile);
        mFile->FieldWriteI("Count", pluginCount);
    }
}

void KZemWriterZem6Impl::WritePropertyTemplate(const kZemClassId& classId)
{
    native::WritePropertyTemplate(*mFile, classId, mUsesProperties70 ? "Properties70" : "Properties60",
                                  [this](KZemProperty& property) { WriteProperty(property, false); });
}

bool KZemReaderZem6Impl::ReadDefinitionSection(KZemDocument&, KTypeNames& typeNames)
{
    native::ReadDefinitions(*mFile, mManager, typeNames, mTemplates,
                            [this](KZemObject& object) { ReadProperties(object, true); });
    return true;
}

}  // namespace zemsdk_vq_infra
