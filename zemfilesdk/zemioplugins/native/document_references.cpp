#include "zemfilesdk/zemioplugins/native/document_references_p.h"

#include <cstring>
#include <unordered_set>

#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_info.h"
#include "zemfilesdk/core/document_walk.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/io_events.h"
#include "zemfilesdk/io/reader.h"
#include "zemfilesdk/property/typed_property.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr const char* kExternal = "External";

/// Where the document came from, as the file being written sees it; empty when that is not known.
KString GetRelativeLocation(KZem& file, const KZemDocument& document)
{
    const KZemDocumentInfo* info = document.GetDocumentInfo();
    return info ? GetRelativeFileNames(file, KZemGet<zemURI>(info->mSrcDocumentUrl)) : KString();
}

/// What `GetReferencedObjects` answers for each lending document, from a single walk.
auto GetOriginalsByLender(const KZemDocument& document)
{
    std::unordered_map<const KZemDocument*, std::vector<const KZemObject*>> originals;
    std::unordered_set<const KZemObject*> seen;
    const auto add = [&](const KZemObject* object) {
        const KZemObject* original = object->GetReferenceTo();
        if (original && seen.insert(original).second) originals[original->GetDocument()].push_back(original);
    };
    ForMembersWithin(document, add);
    add(&document);
    return originals;
}

void WriteDocumentPath(KZem& file, const KArrayTemplate<KZemDocument*>& path, EPathForm form)
{
    if (form == eFlatPaths) {
        const KWriteRecord record(file, "DocumentPath");
        for (int i = 0; i < path.GetCount(); ++i) file.FieldWriteS(path[i]->GetNameOnly());
        return;
    }
    for (int i = 0; i < path.GetCount(); ++i) {
        file.FieldWriteBegin("Document");
        file.FieldWriteC(path[i]->GetNameOnly());
        file.FieldWriteBlockBegin();
    }
    for (int i = 0; i < path.GetCount(); ++i) {
        file.FieldWriteBlockEnd();
        file.FieldWriteEnd();
    }
}

/// The names of the documents, the root first.
std::vector<KString> ReadDocumentPath(KZem& file)
{
    std::vector<KString> names;
    if (const native::KReadRecord record{file, "DocumentPath"}) {
        for (int left = file.FieldReadGetRemain(); left > 0; --left) names.emplace_back(file.FieldReadS());
        return names;
    }
    // Older files nest a record for each level.
    int openBlocks = 0;
    while (file.FieldReadBegin("Document")) {
        names.emplace_back(file.FieldReadS());
        if (!file.FieldReadBlockBegin()) {
            file.FieldReadEnd();
            break;
        }
        ++openBlocks;
    }
    for (; openBlocks > 0; --openBlocks) {
        file.FieldReadBlockEnd();
        file.FieldReadEnd();
    }
    return names;
}

KString JoinPath(const std::vector<KString>& names, size_t count)
{
    KString path;
    for (size_t i = 0; i < count; ++i) {
        if (i > 0) path += "::";
        path += names[i];
    }
    return path;
}

/// Whether a document that is being read may find its references in the other one. Within one tree of
/// documents only libraries borrow from each other.
bool MayBorrowFrom(const KZemDocument& document, const KZemDocument& other)
{
    if (&other == &document) return false;
    if (other.GetRootDocument() != document.GetRootDocument()) return true;
    const KZemSdkManager& manager = *document.GetZemSdkManager();
    const void* const library = &other;
    return IsLibrary(document) && IsLibrary(other) && library != manager.GetRootLibrary() &&
           library != manager.GetUserLibraries() && library != manager.GetSystemLibraries();
}

}  // namespace

bool IsLibrary(const KZemDocument& document)
{
    return document.IsRuntime(document.GetZemSdkManager()->FindClass("KZemLibrary"));
}

KString GetRelativeFileNames(KZem& file, const zemURI& places)
{
    KString names;
    for (size_t i = 0; i < places.GetNumberOfURIs(); ++i) {
        const KString uri = places.GetURI(i);
        if (uri.IsEmpty()) continue;
        if (!names.IsEmpty()) names += '|';
        if (places.Scheme(i) == eUriFile || places.Scheme(i) == eUriNone) {
            zemURI place;
            place.AddURI(uri);
            names += file.GetRelativeFilePath(KZemFullPath(place.ConvertToFileName()));
        } else {
            names += uri;
        }
    }
    return names;
}

std::vector<KZemDocument*> GetDocumentsWithin(KZemDocument& document)
{
    // Documents that were read from a file may nest deeply, or in a circle.
    std::vector<KZemDocument*> list;
    std::vector<KZemDocument*> waiting = {&document};
    std::unordered_set<const KZemDocument*> listed;
    while (!waiting.empty()) {
        KZemDocument* holder = waiting.back();
        waiting.pop_back();
        if (!holder || !listed.insert(holder).second) continue;
        list.push_back(holder);
        for (int i = holder->GetSrcObjectCount(KZemDocument::ClassId) - 1; i >= 0; --i)
            waiting.push_back(KZemCheckedCast<KZemDocument>(holder->GetSrcObject(KZemDocument::ClassId, i)));
    }
    return list;
}

void WriteReferences(KZem& file, const KZemDocument& document, EPathForm form, const KNoteReference& note)
{
    KArrayTemplate<KZemDocument*> lenders;
    document.GetReferencedDocuments(lenders);
    KArrayTemplate<KZemDocument*> path;

    const KWriteBlock section(file, "References");
    for (int i = 0; i < lenders.GetCount(); ++i) {
        const KZemDocument& lender = *lenders[i];
        const KString location = GetRelativeLocation(file, lender);
        if (location.IsEmpty()) continue;

        const KWriteRecord record(file, "FilePathUrl");
        file.FieldWriteS(location);
        const KWriteBlock block(file);
        file.FieldWriteS("ObjectType",
                         IsLibrary(lender) ? "Library" : lender.GetRuntimeClassId().GetZemFileTypeName(true));
        lender.GetDocumentPathToRootDocument(path);
        WriteDocumentPath(file, path, form);
    }

    int count = 0;
    auto originals = GetOriginalsByLender(document);
    for (int i = 0; i < lenders.GetCount(); ++i) {
        lenders[i]->GetDocumentPathToRootDocument(path);
        const bool isInternal = path.Find(const_cast<KZemDocument*>(&document)) >= 0;
        for (const KZemObject* original : originals[lenders[i]]) {
            const KString name = KString("Reference_") + std::to_string(++count).c_str();
            const KWriteRecord record(file, "Reference");
            file.FieldWriteS(name);
            file.FieldWriteS(isInternal ? "Internal" : kExternal);
            const KWriteBlock block(file);
            {
                const KWriteRecord object(file, "Object");
                note(*original, name, isInternal);
                file.FieldWriteS(original->GetNameWithNameSpacePrefix());
            }
            WriteDocumentPath(file, path, form);
        }
    }
}

void ReadReferences(KZem& file, KZemDocument& document, KTypeReadReferences& references, bool hasIds)
{
    const KReadBlock section(file, "References");
    if (!section) return;

    std::unordered_set<std::string> externalPaths;
    std::unordered_set<std::string> internalPaths;
    while (const KReadRecord record{file, "Reference"}) {
        KTypeReadReferences::KEntry entry;
        entry.mReferenceName = file.FieldReadS();
        entry.mExternal = std::strcmp(file.FieldReadS(), kExternal) == 0;
        if (const KReadBlock block{file}) {
            if (const KReadRecord object{file, "Object"}) {
                if (!entry.mExternal && hasIds) entry.mObjectId = file.FieldReadLL();
                entry.mObjectName = file.FieldReadS();
            }
            const std::vector<KString> names = ReadDocumentPath(file);
            if (!names.empty()) entry.mRootDocumentName = names.front();
            entry.mDocumentPath = JoinPath(names, names.size());
        }
        (entry.mExternal ? externalPaths : internalPaths).insert(entry.mDocumentPath.Buffer());
        references.Add(entry);
    }

    while (const KReadRecord record{file, "FilePathUrl"}) {
        KZemEventReferencedDocument event;
        event.mFilePathUrl = file.FieldReadS();
        std::vector<KString> names;
        if (const KReadBlock block{file}) {
            event.mObjectType = file.FieldReadS("ObjectType", "");
            names = ReadDocumentPath(file);
        }
        const std::string path = JoinPath(names, names.size()).Buffer();
        if (!externalPaths.count(path) && (hasIds || internalPaths.count(path))) continue;
        if (!names.empty()) {
            event.mObjectName = names.back();
            event.mNamePrefix = JoinPath(names, names.size() - 1);
        }
        document.EmitEvent(event);
    }
}

void ResolveReferences(KZemDocument& document, KTypeReadReferences& references, KError& error)
{
    if (references.mEntries.empty()) return;

    // By the path of the document and the name of the object. Of namesakes the last one found counts.
    std::unordered_map<std::string, std::unordered_map<std::string, KZemObject*>> wanted;
    for (const auto& entry : references.mEntries)
        wanted[entry.mDocumentPath.Buffer()].emplace(entry.mObjectName.Buffer(), nullptr);

    std::unordered_set<const KZemDocument*> searched;
    KZemSdkManager& manager = *document.GetZemSdkManager();
    const KZemDocument* const documents = nullptr;
    for (int i = 0, count = manager.GetSrcObjectCount(documents); i < count; ++i) {
        KZemDocument* other = manager.GetSrcObject(documents, i);
        if (!other || searched.count(other) || !MayBorrowFrom(document, *other)) continue;
        for (const KZemDocument* lender : GetDocumentsWithin(*other)) {
            if (!searched.insert(lender).second) continue;
            const auto names = wanted.find(lender->GetPathToRootDocument().Buffer());
            if (names == wanted.end()) continue;
            for (int j = 0; KZemObject* object = lender->GetSrcObject(j); ++j) {
                const auto found = names->second.find(object->GetNameWithNameSpacePrefix().Buffer());
                if (found != names->second.end()) found->second = object;
            }
        }
    }

    for (auto& entry : references.mEntries) {
        entry.mObject = wanted[entry.mDocumentPath.Buffer()][entry.mObjectName.Buffer()];
        if (entry.mExternal && !entry.mObject) error.SetLastErrorID(KZemReader::eUnidentifiedError);
    }
}

}  // namespace zemsdk_vq_infra::native
