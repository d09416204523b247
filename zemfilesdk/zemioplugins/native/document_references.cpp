#include "zemfilesdk/zemioplugins/native/document_references_p.h"

#include <unordered_set>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/sdk_manager.h"
#include "zemfilesdk/io/reader.h"

namespace zemsdk_vq_infra::native {

namespace {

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
