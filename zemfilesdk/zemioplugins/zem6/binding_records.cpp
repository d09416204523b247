// Binding tables, with the files that describe them.

#include "zemfilesdk/shading/binding/binding_table.h"
#include "zemfilesdk/zemioplugins/zem6/reader_zem6_p.h"
#include "zemfilesdk/zemioplugins/zem6/writer_zem6_p.h"

namespace zemsdk_vq_infra {

bool KZemWriterZem6Impl::WriteBindingTable(KZemBindingTable& table)
{
    WriteRecord(table, "BindingTable", [&] { native::WriteBindingTable(*mFile, table, *this); });
    return true;
}

bool KZemReaderZem6Impl::ReadBindingTable(KZemBindingTableBase& table)
{
    native::ReadBindingTable(*mFile, table, *this);
    return true;
}

}  // namespace zemsdk_vq_infra
