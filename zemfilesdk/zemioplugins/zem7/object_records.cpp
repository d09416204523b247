// Reads and writes object records with their headers and ids.

#include <algorithm>
#include <cstring>

#include "zemfilesdk/attributes/cluster.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/zemioplugins/native/node_records_p.h"
#include "zemfilesdk/zemioplugins/native/object_types_p.h"
#include "zemfilesdk/zemioplugins/native/reading_steps_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"
#include "zemfilesdk/zemioplugins/zem7/reader_zem7_p.h"
#include "zemfilesdk/zemioplugins/zem7/writer_zem7_p.h"

namespace zemsdk_vq_infra {

namespace {

constexpr int64_t kRootNodeId = 0;
constexpr const char* kReferenceMark = "ReferenceTo";
constexpr const char* kDocumentMark = "Doc";

/// The types whose objects are read first, because objects of other types refer to them.
constexpr const char* kFirstTypes[] = {"NodeAttribute", "Model", "Material", "Texture", "Video"};
/// The types whose objects are read last, because they can refer to objects of all other types.
constexpr const char* kLastTypes[] = {"Constraint", "TimelineX", "TimelineXTrack", "Clip", "Folder"};

/// Returns the next value in the header of the open record, or an empty string if there are no more values.
KString ReadText(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadS() : "";
}

int64_t ReadId(KZem& file)
{
    return file.FieldReadGetRemain() > 0 ? file.FieldReadLL() : 0;
}

}  // namespace

// Writing.

int64_t KZemWriterZem7Impl::GetObjectId(const KZemObject* object) const
{
    return object == mRootNode ? kRootNodeId : int64_t(reinterpret_cast<intptr_t>(object));
}

bool KZemWriterZem7Impl::WriteObjectHeader(KZemObject& object, const char* typeName, const char* subType)
{
    if (!typeName || !*typeName || !subType) return false;

    const KString prefix = object.GetNameSpacePrefix();
    mFile->FieldWriteBegin(typeName);
    mFile->FieldWriteLL(GetObjectId(&object));
    mFile->FieldWriteS(prefix.IsEmpty() ? native::GuardName(object.GetName()) : prefix + object.GetName());
    mFile->FieldWriteS(subType);
    if (const KZemObject* reference = GetWrittenReference(object)) {
        mFile->FieldWriteS(kReferenceMark);
        mFile->FieldWriteS(mReferences.at(reference));
    }
    if (const KZemDocument* document = object.GetDocument(); document != mDocument) {
        mFile->FieldWriteS(kDocumentMark);
        mFile->FieldWriteLL(GetObjectId(document));
    }
    return true;
}

void KZemWriterZem7Impl::WriteRecord(KZemObject& object, const char* typeName, const char* subType,
                                     const std::function<void()>& writeBody)
{
    if (!WriteObjectHeader(object, typeName, subType)) return;
    mFile->FieldWriteBlockBegin();
    writeBody();
    mFile->FieldWriteBlockEnd();
    mFile->FieldWriteEnd();
}

void KZemWriterZem7Impl::WriteModel(KZemNode& node)
{
    WriteRecord(node, "Model", node.GetTypeName(), [&] { native::WriteModel(*mFile, node, *this); });
}

void KZemWriterZem7Impl::WriteNodeAttribute(KZemNodeAttribute& attribute)
{
    const KZemNodeAttribute::EAttributeType type = attribute.GetAttributeType();
    // Skip shapes, because they are in the record of their geometry.
    if (type == KZemNodeAttribute::eShape) return;
    const native::KAttributeRecordNames names = native::GetAttributeRecordNames(attribute);
    WriteRecord(attribute, names.mTypeName, names.mSubType, [&] {
        WriteProperties(attribute);
        if (type == KZemNodeAttribute::eUnidentified) return;
        native::WriteAttributeContent(*mFile, attribute, *this);
    });
}

// Reading.

void KZemReaderZem7Impl::OrderObjectTypes(KTypeNames& typeNames)
{
    const auto rank = [](const KString& typeName) {
        const auto isType = [&](const char* word) { return typeName == word; };
        const auto first = std::find_if(std::begin(kFirstTypes), std::end(kFirstTypes), isType);
        const auto last = std::find_if(std::begin(kLastTypes), std::end(kLastTypes), isType);
        return last != std::end(kLastTypes) ? 1 + (last - kLastTypes) : first - std::end(kFirstTypes);
    };
    std::stable_sort(typeNames.begin(), typeNames.end(),
                     [&](const KString& a, const KString& b) { return rank(a) < rank(b); });
}

KZemObject* KZemReaderZem7Impl::FindReference(const KTypeReadReferences& references, const char* name) const
{
    const KTypeReadReferences::KEntry* entry = references.GetReferenceInfo(name);
    if (!entry) return nullptr;
    KZemObject* own = entry->mExternal ? nullptr : GetObjectFromId(entry->mObjectId);
    return own ? own : entry->mObject;
}

bool KZemReaderZem7Impl::ReadObjectsSection(KZemDocument& document, KTypeNames& typeNames,
                                            const KTypeReadReferences& references)
{
    const native::KReadBlock section(*mFile, "Objects");
    if (!section) return true;

    OrderObjectTypes(typeNames);
    for (const KString& typeName : typeNames) {
        while (const native::KReadRecord record{*mFile, typeName}) {
            const int64_t id = ReadId(*mFile);
            const KString name = KZemObject::StripPrefix(ReadText(*mFile).Buffer());
            const KString subType = ReadText(*mFile);

            KString mark = ReadText(*mFile);
            const KString referenceName = mark == kReferenceMark ? ReadText(*mFile) : KString();
            KZemObject* reference = FindReference(references, referenceName);
            if (!mark.IsEmpty() && mark != kDocumentMark) mark = ReadText(*mFile);
            KZemDocument* owner = mark == kDocumentMark
                                      ? KZemCheckedCast<KZemDocument>(GetObjectFromId(ReadId(*mFile)))
                                      : nullptr;

            mMissingOriginal = references.FindMissing(referenceName);
            if (const native::KReadBlock block{*mFile})
                ReadObject(owner ? *owner : document, typeName, subType, name, id, reference);
            else if (mError.GetLastErrorID() == KZemReader::eFileCorrupted)
                return false;
        }
    }
    native::CheckObjectTypes(*mFile, typeNames);
    mMissingOriginal = nullptr;
    return true;
}

void KZemReaderZem7Impl::ReadObject(KZemDocument& document, const char* typeName, const char* subType,
                                    const char* name, int64_t id, KZemObject* reference)
{
    // The id 0 means that the record contains no id. If several materials have the same id, read only the
    // first one.
    if (std::strcmp(typeName, "NodeAttribute") == 0 && id == 0) return;
    if (std::strcmp(typeName, "Material") == 0 && mObjectsById.count(id)) return;
    KZemObject* object = native::ReadObjectRecord(*mFile, document, {typeName, subType, name, reference},
                                                  *this, {mClusters, mCharacters, mExtractedImages});
    if (!object) return;
    if (KZemNode* node = KZemCheckedCast<KZemNode>(object)) mNodes.push_back(node);
    if (KZemCluster* cluster = KZemCheckedCast<KZemCluster>(object)) mClusters.push_back(cluster);
    RegisterObject(id, object, &document);
}

void KZemReaderZem7Impl::RegisterObjectId(int64_t id, KZemObject* object)
{
    if (!object) return;
    mObjectsById.try_emplace(id, object);
    mIdsByObject.try_emplace(object, id);
}

void KZemReaderZem7Impl::RegisterObject(int64_t id, KZemObject* object, KZemDocument* document)
{
    RegisterObjectId(id, object);
    if (object && document) document->ConnectSrcObject(object);
}

void KZemReaderZem7Impl::UnregisterObject(const KZemObject* object)
{
    const auto found = mIdsByObject.find(object);
    if (found == mIdsByObject.end()) return;
    // If several records have the same id, it belongs to the object from the first of them. Don't remove that
    // object if `object` comes from a later record.
    const auto owner = mObjectsById.find(found->second);
    if (owner != mObjectsById.end() && owner->second == object) mObjectsById.erase(owner);
    mIdsByObject.erase(found);
}

KZemObject* KZemReaderZem7Impl::GetObjectFromId(int64_t id) const
{
    if (id == kRootNodeId && mScene) return mScene->GetRootNode();
    const auto found = mObjectsById.find(id);
    return found != mObjectsById.end() ? found->second : nullptr;
}

}  // namespace zemsdk_vq_infra
