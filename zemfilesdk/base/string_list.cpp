#include "zemfilesdk/base/string_list.h"

namespace zemsdk_vq_infra {

KStringList::KStringList(const KStringList& other) : KStringListTemplate<KStringListItem>()
{
    CopyFrom(&other);
}

KStringList& KStringList::operator=(const KStringList& other)
{
    CopyFrom(&other);
    return *this;
}

KStringList::~KStringList() = default;

void KStringList::CopyFrom(const KStringList* source)
{
    if (source == this) return;
    Clear();
    for (int i = 0; i < source->GetCount(); ++i) {
        if (InsertAt(GetCount(), source->GetStringAt(i), source->GetReferenceAt(i)) < 0)
            throw std::bad_alloc();
    }
}

}  // namespace zemsdk_vq_infra
