#include "zemfilesdk/core/peripheral.h"

#include "zemfilesdk/core/temp_file_peripheral.h"

namespace zemsdk_vq_infra {

// The functions of the base class `KZemStream`, which has no storage.

KZemStream::~KZemStream() = default;

KZemStream::EStreamState KZemStream::GetState()
{
    return eClosed;
}

bool KZemStream::Open(void*)
{
    return false;
}

bool KZemStream::Close()
{
    return false;
}

bool KZemStream::Discard()
{
    return false;
}

int KZemStream::Write(const void*, int)
{
    return 0;
}

int KZemStream::Read(void*, int) const
{
    return 0;
}

KZemPeripheral::~KZemPeripheral() = default;

void KZemPeripheral::BeginContentChange() {}

void KZemPeripheral::EndContentChange() {}

KZemPeripheral* NULL_PERIPHERAL = new NullPeripheral;
KZemPeripheral* TMPFILE_PERIPHERAL = new TempFilePeripheral;

}  // namespace zemsdk_vq_infra
