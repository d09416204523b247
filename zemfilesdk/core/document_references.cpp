// Finds nested documents, and reference clones whose originals are in other documents.

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/document_walk_p.h"
#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

namespace {

/// Clears an array and fills it with new entries. Skips null, and entries that the array already contains.
template <class T>
class KUniqueEntries {
public:
    explicit KUniqueEntries(KArrayTemplate<T*>& array) : mArray(array) { mArray.Clear(); }

    void Add(T* entry)
    {
        if (entry && mSeen.insert(entry).second) mArray.Add(entry);
    }
    int GetCount() const { return mArray.GetCount(); }

private:
    KArrayTemplate<T*>& mArray;
    std::unordered_set<T*> mSeen;
};

/// Returns the path from the root document to `document`, including both. If the documents form a cycle, each
/// of them is returned only once.
std::vector<KZemDocument*> GetPath(const KZemDocument* document)
{
    std::vector<KZemDocument*> path;
    std::unordered_set<const KZemDocument*> seen;
    for (; document && seen.insert(document).second; document = document->GetDocument()) {
        path.push_back(const_cast<KZemDocument*>(document));
    }
    std::reverse(path.begin(), path.end());
    return path;
}

}  // namespace

bool KZemDocument::IsARootDocument() const
{
    return !GetDocument();
}

bool KZemDocument::IsWithin(const KZemDocument& other) const
{
    if (this == &other) return true;
    // Return early if `other` contains no documents. The search below goes through all documents that contain
    // this one, and there can be many.
    const KZemPropertyHandle members = other.GetPropertyHandle();
    bool holdsDocuments = false;
    for (int i = 0, count = members.GetSrcCount(nullptr); i < count && !holdsDocuments; ++i) {
        const KZemObject* member = KZemGetObject(members.GetSrc(nullptr, i));
        holdsDocuments = member && member->Is(KZemDocument::ClassId);
    }
    if (!holdsDocuments) return false;

    // A document can be nested in several others, so search all of them.
    std::vector<const KZemDocument*> open = {this};
    std::unordered_set<const KZemDocument*> seen = {this};
    while (!open.empty()) {
        const KZemDocument* document = open.back();
        open.pop_back();
        if (document == &other) return true;
        const KZemPropertyHandle root = document->GetPropertyHandle();
        for (int i = 0, count = root.GetDstCount(nullptr); i < count; ++i) {
            const auto* holder = KZemCheckedCast<KZemDocument>(KZemGetObject(root.GetDst(nullptr, i)));
            if (holder && seen.insert(holder).second) open.push_back(holder);
        }
    }
    return false;
}

KString KZemDocument::GetPathToRootDocument() const
{
    KString names;
    for (const KZemDocument* document : GetPath(this)) {
        names += document->GetNameOnly();
        if (document != this) names += "::";
    }
    return names;
}

void KZemDocument::GetDocumentPathToRootDocument(KArrayTemplate<KZemDocument*>& path, bool clear) const
{
    const KArrayTemplate<KZemDocument*> rest = clear ? KArrayTemplate<KZemDocument*>() : path;
    path.Clear();
    for (KZemDocument* document : GetPath(this)) path.Add(document);
    path.AddArray(rest);
}

int KZemDocument::GetReferencedDocuments(KArrayTemplate<KZemDocument*>& documents) const
{
    KUniqueEntries<KZemDocument> found(documents);
    ForMembersWithin(*this,
                     [&](const KZemObject* member) { found.Add(member->GetReferenceTo()->GetDocument()); });
    found.Add(GetReferenceTo()->GetDocument());
    return found.GetCount();
}

int KZemDocument::GetReferencingDocuments(KArrayTemplate<KZemDocument*>& documents) const
{
    KUniqueEntries<KZemDocument> found(documents);
    ForMembersWithin(*this, [&](const KZemObject* member) {
        for (int i = 0; i < member->GetReferencedByCount(); ++i) {
            found.Add(member->GetReferencedBy(i)->GetDocument());
        }
    });
    for (int i = 0; i < GetReferencedByCount(); ++i) {
        KZemDocument* document = GetReferencedBy(i)->GetDocument();
        if (document != this) found.Add(document);
    }
    return found.GetCount();
}

int KZemDocument::GetReferencedObjects(const KZemDocument* target, KArrayTemplate<KZemObject*>& objects) const
{
    KUniqueEntries<KZemObject> found(objects);
    if (!target) return 0;
    const auto add = [&](const KZemObject* object) {
        KZemObject* original = object->GetReferenceTo();
        if (original->GetDocument() == target) found.Add(original);
    };
    ForMembersWithin(*this, add);
    add(this);
    return found.GetCount();
}

int KZemDocument::GetReferencingObjects(const KZemDocument* source,
                                        KArrayTemplate<KZemObject*>& objects) const
{
    KUniqueEntries<KZemObject> found(objects);
    if (!source) return 0;
    // Maps each document to its members that are reference clones of this document itself, not of an object
    // in it. In the result, these clones come after the other members.
    std::unordered_map<const KZemDocument*, std::vector<KZemObject*>> ofWhole;
    for (int i = 0; i < GetReferencedByCount(); ++i) {
        ofWhole[GetReferencedBy(i)->GetDocument()].push_back(GetReferencedBy(i));
    }
    const auto visit = [&](KZemObject* member) {
        if (member->GetReferenceTo()->GetDocument() == this) found.Add(member);
    };
    const auto leave = [&](const KZemDocument* holder) {
        for (KZemObject* object : ofWhole[holder]) found.Add(object);
    };
    ForMembersWithin(*source, visit, leave);
    return found.GetCount();
}

}  // namespace zemsdk_vq_infra
