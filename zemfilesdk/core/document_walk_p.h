#pragma once

// Visits the objects in a document and its nested documents.

#include <unordered_set>
#include <vector>

#include "zemfilesdk/core/document.h"
#include "zemfilesdk/core/object_p.h"

namespace zemsdk_vq_infra {

/// Calls `visit` for each member of `top` and of the documents that are nested in it. Calls `leave` for each
/// document after its members, and for `top` at the end.
///
/// The function isn't recursive, because the documents in a file can be nested so deeply that the stack would
/// overflow. It goes through each document only once, even if documents form a cycle.
template <class Visit, class Leave>
void ForMembersWithin(const KZemDocument& top, Visit visit, Leave leave)
{
    struct KLevel {
        const KZemDocument* mDocument;
        int mNext;
    };
    std::vector<KLevel> levels = {{&top, 0}};
    std::unordered_set<const KZemDocument*> seen = {&top};
    while (!levels.empty()) {
        KLevel& level = levels.back();
        const KZemPropertyHandle source = level.mDocument->GetPropertyHandle().GetSrc(nullptr, level.mNext++);
        if (!source.Valid()) {
            leave(level.mDocument);
            levels.pop_back();
            continue;
        }
        KZemObject* member = KZemGetObject(source);
        if (!member) continue;
        visit(member);
        const KZemDocument* inner = KZemCheckedCast<KZemDocument>(member);
        if (inner && seen.insert(inner).second) levels.push_back({inner, 0});
    }
}

template <class Visit>
void ForMembersWithin(const KZemDocument& top, Visit visit)
{
    ForMembersWithin(top, visit, [](const KZemDocument*) {});
}

}  // namespace zemsdk_vq_infra
