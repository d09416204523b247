#include "zemfilesdk/shading/binding/binding_table_entry.h"

#include "zemfilesdk/shading/binding/entry_view.h"

namespace zemsdk_vq_infra {

KZemBindingTableEntry::KZemBindingTableEntry()
    : mSourceType(KZemEntryView::sEntryType), mDestinationType(KZemEntryView::sEntryType)
{
}

const char* KZemBindingTableEntry::GetEntryType(bool asSource) const
{
    return (asSource ? mSourceType : mDestinationType).Buffer();
}

void KZemBindingTableEntry::SetEntryType(const char* type, bool asSource)
{
    (asSource ? mSourceType : mDestinationType) = type;
}

}  // namespace zemsdk_vq_infra
