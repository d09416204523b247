#include "zemfilesdk/base/memory_demand_p.h"

#include <new>

namespace zemsdk_vq_infra {

namespace {

thread_local bool sIsOn = false;

}  // namespace

KMemoryDemand::KMemoryDemand(bool isOn) : mOuter(sIsOn)
{
    sIsOn = isOn;
}

KMemoryDemand::~KMemoryDemand()
{
    sIsOn = mOuter;
}

bool KMemoryDemand::IsOn()
{
    return sIsOn;
}

decltype(nullptr) KMemoryDemand::NoMemory()
{
    if (sIsOn) throw std::bad_alloc();
    return nullptr;
}

}  // namespace zemsdk_vq_infra
