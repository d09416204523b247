#include "zemfilesdk/io/name_restorer_p.h"

#include <algorithm>
#include <cstring>

#include "zemfilesdk/base/throw_on_alloc_failure_p.h"
#include "zemfilesdk/core/connected_objects_p.h"
#include "zemfilesdk/core/document.h"

namespace zemsdk_vq_infra {

KZemNameRestorer::KZemNameRestorer(KZemDocument& document) : mDocument(document)
{
    mEntries.reserve(size_t(document.GetSrcObjectCount()));
    for (const KZemObject* member : KZemSources(document)) {
        mEntries.push_back({member->GetUniqueID(), mTexts.size()});
        mTexts.append(member->GetName()).push_back('\0');
        mTexts.append(member->GetNameSpaceOnly().Buffer()).push_back('\0');
    }
    std::sort(mEntries.begin(), mEntries.end(),
              [](const KEntry& a, const KEntry& b) { return a.mId < b.mId; });
}

KZemNameRestorer::~KZemNameRestorer()
{
    KRetryOnAllocFailure([this] { Restore(); });
}

void KZemNameRestorer::Restore() const
{
    const auto isBefore = [](const KEntry& entry, uint64_t id) { return entry.mId < id; };
    for (KZemObject* member : KZemSources(mDocument)) {
        const uint64_t id = member->GetUniqueID();
        const auto entry = std::lower_bound(mEntries.begin(), mEntries.end(), id, isBefore);
        if (entry == mEntries.end() || entry->mId != id) continue;
        const char* name = mTexts.c_str() + entry->mStart;
        const char* nameSpace = name + std::strlen(name) + 1;
        if (std::strcmp(member->GetName(), name) != 0) member->SetName(name);
        if (std::strcmp(member->GetNameSpaceOnly().Buffer(), nameSpace) != 0) member->SetNameSpace(nameSpace);
    }
}

}  // namespace zemsdk_vq_infra
